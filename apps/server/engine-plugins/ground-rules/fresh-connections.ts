// Has the engine open a new connection for each request. After a change of the network, such as another WLAN or a VPN
// that was switched on, the earlier ones lead nowhere, and the engine would wait minutes for an answer on them.

export function useFreshConnections(): void {
  const { fetch } = globalThis;
  const fresh: typeof fetch = (input, init) =>
    fetch(input, init instanceof Request ? init : { ...init, keepalive: false });
  globalThis.fetch = Object.assign(fresh, fetch);
}
