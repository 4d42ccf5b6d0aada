// Has the engine open a new connection for each request. After a change of the network, such as another WLAN or a VPN
// that was switched on, the earlier ones lead nowhere, and the engine would wait minutes for an answer on them.

export function useFreshConnections(): void {
  const { fetch } = globalThis;
  // Some callers pass a whole request in place of the options. A copy of its fields would have neither method nor text.
  const fresh: typeof fetch = (input, init) =>
    fetch(input, init instanceof Request ? init : { ...init, keepalive: false });
  globalThis.fetch = Object.assign(fresh, fetch);
}
