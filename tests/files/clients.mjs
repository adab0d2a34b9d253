// Keeps files through clients that other people have written, for uploads that can be resumed and for S3. files_test.py
// runs it, with the storage's address and the service's key.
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
      metadata: { bucketName: "npm", objectName: "large", contentType: "text/plain" },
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
const { Body } = await ask("GetObject", { Key: "large" });
assert(content.equals(await Body.transformToByteArray()));

await ask("PutObject", { Key: "a b/ü+&.txt", Body: "hello", Metadata: { x: "1" } });
const { Metadata } = await ask("HeadObject", { Key: "a b/ü+&.txt" });
assert.deepEqual(Metadata, { x: "1" });
const { UploadId } = await ask("CreateMultipartUpload", { Key: "parts" });
const Parts = [];
for (const PartNumber of [1, 2]) {
  const { ETag } = await ask("UploadPart", { Key: "parts", UploadId, PartNumber, Body: content });
  Parts.push({ PartNumber, ETag });
}
await ask("CompleteMultipartUpload", { Key: "parts", UploadId, MultipartUpload: { Parts } });
const { Contents } = await ask("ListObjectsV2");
assert.deepEqual(
  Contents.map(({ Key, Size }) => [Key, Size]),
  [["a b/ü+&.txt", 5], ["large", content.length], ["parts", 2 * content.length]],
);
await ask("DeleteObjects", { Delete: { Objects: Contents.map(({ Key }) => ({ Key })) } });
await ask("DeleteBucket");
