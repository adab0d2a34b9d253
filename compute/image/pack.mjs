// pack.mjs FOLDER TREE...: writes the trees, laid over one another, as FOLDER/fs.json and FOLDER/blobs.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, existsSync, lstatSync, mkdirSync, readFileSync, readdirSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const [folder, ...trees] = process.argv.slice(2);
const blobs = join(folder, 'blobs'), fresh = [];
mkdirSync(blobs, { recursive: true });
let size = 0;

function entry(name, path) {
  const info = lstatSync(path);
  const make = (length, contents) => [name, length, 1700000000, info.mode, 0, 0, contents];
  if (info.isDirectory()) return make(0, children(path));
  if (info.isSymbolicLink()) return make(info.size, readlinkSync(path));
  if (!info.isFile()) return console.error(`leaving out ${path}: neither file, folder nor link`);
  const blob = createHash('sha256').update(readFileSync(path)).digest('hex') + '.bin';
  const target = join(blobs, blob);
  if (!existsSync(target) && !existsSync(target + '.zst')) {
    copyFileSync(path, target);
    fresh.push(target);
  }
  size += info.size;
  return make(info.size, blob + '.zst');
}

const children = (path) => readdirSync(path).sort().map((name) => entry(name, join(path, name))).filter(Boolean);

// What a later tree has at its top takes the place of what an earlier one has there.
const top = new Map();
for (const tree of trees) for (const name of readdirSync(tree)) top.set(name, join(tree, name));
const fsroot = [...top.keys()].sort().map((name) => entry(name, top.get(name))).filter(Boolean);

while (fresh.length) execFileSync('zstd', ['-q', '-T0', '--rm', ...fresh.splice(0, 500)]);
writeFileSync(join(folder, 'fs.json'), JSON.stringify({ fsroot, size, version: 3 }));
