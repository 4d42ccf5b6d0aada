// Why an icon could not be shown: the page gets the reason, the log also what lies behind it.
export class IconFailure extends Error {
  readonly reason: string;

  constructor(reason: string, cause?: unknown) {
    super(reason, { cause });
    this.reason = reason;
  }
}

/** Gives whatever fails in `work` the reason. */
export async function orFail<Result>(reason: string, work: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw error instanceof IconFailure ? error : new IconFailure(reason, error);
  }
}
