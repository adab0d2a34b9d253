// processor.mjs DIRECTORY COMMAND: refuses a command that this machine's processor can't run.
import { existsSync, lstatSync, readFileSync, readlinkSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

const [directory, command] = process.argv.slice(2);
const names = { 3: '32-bit x86', 40: '32-bit arm', 62: 'x86-64', 183: 'arm64', 243: 'RISC-V' };
const ours = { x64: 62, arm64: 183 }[process.arch];

// Where a path leads for those who see the directory as "/".
function inside(path, links = 40) {
  let place = '/';
  for (const part of path.split('/').filter(Boolean)) {
    const next = resolve(place, part), real = join(directory, next);
    const info = lstatSync(real, { throwIfNoEntry: false });
    if (info?.isSymbolicLink() && links) place = inside(resolve(place, readlinkSync(real)), links - 1);
    else place = next;
  }
  return place;
}

const places = command.includes('/')
  ? [resolve('/', existsSync(join(directory, 'app')) ? 'app' : '', command)]
  : ['/usr/local/sbin', '/usr/local/bin', '/usr/sbin', '/usr/bin', '/sbin', '/bin'].map((place) => join(place, command));
let program = places.map((path) => join(directory, inside(path))).find((path) => existsSync(path));
if (!program) {
  console.error(`${command} is not in ${directory}`);
  process.exit(1);
}
for (let scripts = 0; scripts < 4; ++scripts) {
  const start = readFileSync(program).subarray(0, 256);
  if (start.subarray(0, 2).toString() === '#!') {
    const interpreter = join(directory, inside(start.toString('latin1').slice(2).trim().split(/\s/)[0]));
    if (!existsSync(interpreter)) break;
    program = interpreter;
  } else {
    const theirs = start.subarray(0, 4).toString('latin1') === '\x7fELF' && start.readUInt16LE(18);
    if (theirs && theirs !== ours) {
      console.error(`${program} is made for ${names[theirs] ?? `processor ${theirs}`}, and this machine has ${names[ours]}`);
      process.exit(1);
    }
    break;
  }
}
