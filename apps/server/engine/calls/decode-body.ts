// Decodes compressed answers. Some servers compress without being asked to, such as a gateway before a remote engine.
import { pipeline, type Readable } from "node:stream";
import { constants, createBrotliDecompress, createGunzip, createInflate } from "node:zlib";

// Every piece is passed on at once, for an event stream may come this way too.
const SYNC = { flush: constants.Z_SYNC_FLUSH, finishFlush: constants.Z_SYNC_FLUSH };
const DECODERS = {
  gzip: () => createGunzip(SYNC),
  deflate: () => createInflate(SYNC),
  br: () => createBrotliDecompress({ flush: constants.BROTLI_OPERATION_FLUSH }),
};

export type BodyEncoding = keyof typeof DECODERS;

export function isDecodable(encoding: unknown): encoding is BodyEncoding {
  return typeof encoding === "string" && Object.hasOwn(DECODERS, encoding);
}

/** The decoded body breaks off when the encoded one does, and the other way round. */
export function decodedBody(encoded: Readable, encoding: BodyEncoding): Readable {
  return pipeline(encoded, DECODERS[encoding](), () => {});
}
