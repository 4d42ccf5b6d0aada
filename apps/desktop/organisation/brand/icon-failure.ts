// The reason why an icon could not be shown. The page gets only the reason, the log also the cause.
export class IconFailure extends Error {
  readonly reason: string;

  constructor(reason: string, cause?: unknown) {
    super(reason, { cause });
    this.reason = reason;
  }
}

/** Runs `work`. Whatever fails in it gets the reason. */
export async function orFail<Result>(reason: string, work: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw error instanceof IconFailure ? error : new IconFailure(reason, error);
  }
}
