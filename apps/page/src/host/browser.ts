// A browser as the page's host: the server that gave out the page is the one it talks to.
import { createClient } from "../server/client.ts";
import { type Host, TokenMissing } from "./host.ts";

/** Name under which the browser's storage holds the access token. */
const TOKEN = "velmora-token";

/** Makes the host. A token, whether typed or received for a one-time code, signs in all tabs of the browser. */
export function createBrowserHost(window: Window): Host {
  const { location, localStorage, __TIDEWELL_BOOTSTRAP__ } = window;
  if (new URLSearchParams(location.search).has("code")) {
    if (__TIDEWELL_BOOTSTRAP__) localStorage.setItem(TOKEN, __TIDEWELL_BOOTSTRAP__.token);
    window.history.replaceState(null, "", location.pathname);
  }
  const address = () => {
    const token = localStorage.getItem(TOKEN) || __TIDEWELL_BOOTSTRAP__?.token;
    if (!token) throw new TokenMissing("This page needs an access token.");
    return { baseUrl: location.origin, token };
  };
  return {
    appName: "Velmora",
    connect: async () => address(),
    openFolder: (path) => createClient(address()).addWorkspace(path),
    select: async () => {},
    openLink: async (url) => void open(url, "_blank", "noopener"),
    signIn: (token) => localStorage.setItem(TOKEN, token),
    restsWhenHidden: true,
  };
}
