// Explains why a version could not be looked up, fetched or installed, and what the person can do about it.
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { diskFailure } from "@tidewell/server/core/disk-failure.ts";

const WRONG_TIME = /CERT_(NOT_YET_VALID|HAS_EXPIRED)/;
const UNTRUSTED = /CERT|SIGNATURE/;

export function updateFailureText(failure: unknown): string {
  const onDisk = diskFailure(failure);
  if (onDisk) return onDisk.message;
  if (failure instanceof DOMException && failure.name === "TimeoutError") {
    return "The host of the releases doesn't answer. Try again later.";
  }
  // `fetch` wraps failures of the network in a TypeError, with the reason as its cause. Its message is "terminated" if
  // the answer was cut off.
  if (!(failure instanceof TypeError) || failure.cause === undefined) return errorMessage(failure);
  if (failure.message === "terminated") return "The download was cut off. Try again.";
  const code = errorCode(failure.cause) ?? "";
  if (WRONG_TIME.test(code)) {
    return "The certificate of the host of the releases doesn't hold at this computer's date. Look whether that is right.";
  }
  return UNTRUSTED.test(code)
    ? "This computer doesn't trust the certificate of the host of the releases. Ask whoever runs your network."
    : "The host of the releases can't be reached. Look whether this computer is online, and try again.";
}
