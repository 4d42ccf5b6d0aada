// Reads a body that another program sends, up to a limit.

/** Returns the whole body, or undefined once it exceeds the limit. The rest is then not waited for. */
export async function readBoundedBody(
  body: AsyncIterable<Uint8Array> | Iterable<Uint8Array> | null,
  maxBytes: number,
): Promise<Buffer<ArrayBuffer> | undefined> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Returning from the loop cancels a stream.
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > maxBytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
