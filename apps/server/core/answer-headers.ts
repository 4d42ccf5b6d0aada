// Headers for every answer, whichever handler made it.

/** Forbids browsers to keep answers on the disk, as these hold whole conversations and keys. */
export function withoutKeeping(response: Response): Response {
  return withHeaders(response, (headers) => headers.set("Cache-Control", "no-store"));
}

/** Changes an answer's headers. An answer that came from a fetch has fixed headers, and has to be copied. */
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
