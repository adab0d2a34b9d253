// Keeps files through clients that other people have written, for uploads that can be resumed and for S3. files_test.py
// runs it, with the storage's address and the service's key, on a database that refuses at first what begins with "once".
import assert from "node:assert/strict";
import * as s3 from "@aws-sdk/client-s3";
import * as tus from "tus-js-client";

const [address, key] = process.argv.slice(2);
const headers = { Authorization: "Bearer " + key };
const content = Buffer.alloc(17 << 20, "0123456789");

// Uploads until it is whole, or until its first part is there. Gives where to go on.
const upload = (more, whole) =>
  new Promise((resolve, reject) => {
    const one = new tus.Upload(content, {
      endpoint: address + "/upload/resumable",
      chunkSize: 6 << 20,
      headers,
      metadata: { bucketName: "npm", objectName: "once large", contentType: "text/plain" },
      onError: reject,
      onSuccess: () => resolve(one.url),
      onChunkComplete: () => whole || one.abort().then(() => resolve(one.url)),
      ...more,
    });
    one.start();
  });

const client = new s3.S3Client({
  endpoint: address + "/s3",
  region: "local",
  forcePathStyle: true,
  credentials: { accessKeyId: "key", secretAccessKey: "hidden" },
});
const ask = (name, more) => client.send(new s3[name + "Command"]({ Bucket: "npm", ...more }));

await ask("CreateBucket");
await upload({ uploadUrl: await upload({}, false) }, true);
const { Body } = await ask("GetObject", { Key: "once large" });
assert(content.equals(await Body.transformToByteArray()));

await ask("PutObject", { Key: "a b/ü+&.txt", Body: "hello", Metadata: { x: "1" } });
const { Metadata } = await ask("HeadObject", { Key: "a b/ü+&.txt" });
assert.deepEqual(Metadata, { x: "1" });

// Of what is already there, only the object that the client means is changed.
const Key = "mine";
const { ETag } = await ask("PutObject", { Key, Body: "mine", IfNoneMatch: "*" });
const other = '"00000000000000000000000000000000"';
const spared = async (name, more) =>
  assert.equal((await ask(name, { Key, ...more }).catch((error) => error)).$metadata.httpStatusCode, 412, name);
await spared("PutObject", { Body: "x", IfNoneMatch: "*" });
await spared("PutObject", { Body: "x", IfMatch: other });
await spared("GetObject", { IfMatch: other });
await spared("HeadObject", { IfUnmodifiedSince: new Date(0) });
await spared("CopyObject", { CopySource: "npm/mine", CopySourceIfNoneMatch: ETag });
await spared("DeleteObject", { IfMatch: other });
const { Errors } = await ask("DeleteObjects", { Delete: { Objects: [{ Key, ETag: other }] } });
assert.equal(Errors[0].Code, "PreconditionFailed");

const { UploadId } = await ask("CreateMultipartUpload", { Key: "once parts" });
const Parts = [];
for (const PartNumber of [1, 2]) {
  const { ETag } = await ask("UploadPart", { Key: "once parts", UploadId, PartNumber, Body: content });
  Parts.push({ PartNumber, ETag });
}
const complete = (more) =>
  ask("CompleteMultipartUpload", { Key: "once parts", UploadId, MultipartUpload: { Parts }, ...more });
await assert.rejects(complete({ IfMatch: other }), { name: "PreconditionFailed" });
const made = await complete({ IfNoneMatch: "*" });
assert.equal((await complete({ IfNoneMatch: "*" })).ETag, made.ETag); // as after a lost answer

await ask("PutObject", { Key: "folder/" });

// Other clients know metadata that no header can hold.
const odd = { kind: "photo", "taken by": "x", größe: "x", "a: b\r\nx-amz-meta-evil: 1\r\n\r\nx": "x" };
await fetch(address + "/object/npm/odd", {
  method: "POST",
  headers: { ...headers, "x-metadata": Buffer.from(JSON.stringify(odd)).toString("base64") },
  body: "hello",
});
assert.deepEqual((await ask("HeadObject", { Key: "odd" })).Metadata, { kind: "photo" });
const { Contents } = await ask("ListObjectsV2");
assert.deepEqual(
  Contents.map(({ Key, Size }) => [Key, Size]),
  [["a b/ü+&.txt", 5], ["folder/", 0], ["mine", 4], ["odd", 5], ["once large", content.length], ["once parts", 2 * content.length]],
);
await ask("DeleteObjects", { Delete: { Objects: Contents.map(({ Key }) => ({ Key })) } });
await ask("DeleteBucket");
