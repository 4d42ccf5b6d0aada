// Headers that every answer gets, wherever it comes from.

/** Browsers keep answers on the disk, with whole conversations and keys in them. */
export function withoutKeeping(response: Response): Response {
  return withHeaders(response, (headers) => headers.set("Cache-Control", "no-store"));
}

/** An answer made here takes the headers as it stands; one that came from a fetch has to be copied. */
export function withHeaders(response: Response, change: (headers: Headers) => void): Response {
  try {
    change(response.headers);
    return response;
  } catch {
    const { body, status, statusText } = response;
    const headers = new Headers(response.headers);
    change(headers);
    return new Response(body, { status, statusText, headers });
  }
}
