// Why a file was not transferred. The page sees the message alone.

export type TransferErrorCode =
  | "unauthorized-url"
  | "zero-byte-file"
  | "file-too-large"
  | "size-mismatch"
  | "unauthorized-path"
  | "nested-destination"
  | "symlink-path"
  | "destination-exists"
  | "path-changed"
  | "refused-by-server";

export class TransferError extends Error {
  readonly code: TransferErrorCode;

  constructor(code: TransferErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
