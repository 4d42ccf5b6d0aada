// Small sites to try the built-in browser with: a shop with a form, a receipt and a tool for the agent, and pages that
// misbehave.
import { createServer } from "node:http";

/**
 * Inserts both values as they are, so text from a request must be cleaned beforehand, as `thanks`
 * does.
 */
const page = (title, body) => `<!doctype html><meta charset="utf-8"><title>${title}</title>
<meta name="viewport" content="width=device-width"><link rel="icon" href="/icon.svg">
<style>:root { color-scheme: light dark } body { max-width: 40rem; margin: 2rem auto; padding: 0 1rem; font: 16px/1.6 system-ui }
label { display: block; margin: .6rem 0 } input, select, button { font: inherit; padding: .3rem .6rem }</style>${body}`;

/**
 * Registers the tool only where the browser offers `document.modelContext`. It returns the first
 * table row that starts with the item, so "Honey" finds the row with 7.50 €, while "honey" gives
 * "none".
 */
const SHOP = page(
  "Corner Shop",
  `<h1>Corner Shop</h1>
  <table><tr><th>Item<th>Price<tr><td>Green tea<td>4.20 €<tr><td>Honey<td>7.50 €</table>
  <p><a href="/order">Order something</a> · <a href="/trouble">Trouble</a></p>
  <script>document.modelContext?.registerTool({ name: "find_price", title: "Find a price",
    description: "Gives the price of an item", annotations: { readOnlyHint: true },
    inputSchema: { type: "object", properties: { item: { type: "string" } }, required: ["item"] },
    execute: ({ item }) =>
      [...document.querySelectorAll("tr")].map((row) => row.innerText).find((row) => row.startsWith(item)) ?? "none",
  })</script>`,
);

/**
 * Without a method the form uses GET, so the name arrives in the query, as in
 * `/thanks?name=Ada&item=Honey`.
 */
const ORDER = page(
  "Order",
  `<h1>Order</h1><form action="/thanks">
  <label>Name <input name="name" autocomplete="off"></label>
  <label>Item <select name="item"><option>Green tea<option>Honey</select></label>
  <button>Send the order</button></form>`,
);

/**
 * Removes markup characters instead of escaping them: `<b>Ada</b>` is shown as "bAda/b".
 */
const thanks = (name) =>
  page(
    "Thank you",
    `<h1>Thank you, ${name.replace(/[<>&"]/g, "")}</h1><p><a href="/receipt.txt">Download the receipt</a></p>`,
  );

/**
 * The last button moves 5 px every 400 ms, so it is 125 px away after ten seconds.
 */
const TROUBLE = page(
  "Trouble",
  `<h1>Trouble</h1><p>Each costs this tab alone.</p>
  <p><button onclick="for (;;);">Hang</button> <button onclick="for (let i = 0; i < 500; i++) window.open('/order')">500 windows</button>
  <button onclick="for (let i = 0; i < 500; i++) alert(i)">500 dialogs</button>
  <button id="flee" onclick="document.title = 'Caught'">Runs away</button></p>
  <p><a href="/moving">A moving picture</a></p>
  <script>let way = 0; setInterval(() => { flee.style.marginLeft = (way += 5) + "px"; }, 400)</script>`,
);

/**
 * Each frame repaints the whole canvas before its 40 bars. They start between x = 50 and x = 550
 * and are 40 wide, so they stay within the 600 px.
 */
const MOVING = page(
  "Moving",
  `<canvas id="c" width="600" height="400"></canvas><script>const x = c.getContext("2d");
  const draw = (t) => { x.fillStyle = "#134"; x.fillRect(0, 0, 600, 400); x.fillStyle = "#fa3";
  for (let i = 0; i < 40; i++) x.fillRect(300 + 250 * Math.sin(t / 400 + i), 10 * i, 40, 8); requestAnimationFrame(draw); };
  draw(0);</script>`,
);

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><circle cx="4" cy="4" r="4" fill="#d2691e"/></svg>`;

/**
 * Holds the fixed answers. The receipt and the thanks page are handled apart, since one needs its
 * own headers and the other the query.
 */
const ANSWERS = new Map([
  ["/", ["text/html", SHOP]],
  ["/order", ["text/html", ORDER]],
  ["/trouble", ["text/html", TROUBLE]],
  ["/moving", ["text/html", MOVING]],
  ["/icon.svg", ["image/svg+xml", ICON]],
]);

/** Starts the sites, and returns their address. */
export async function startSites(port = 0) {
  const server = createServer((request, response) => {
    // Split by hand, as not every path makes a valid URL.
    const [pathname = "/", query] = (request.url ?? "/").split("?");
    if (pathname === "/receipt.txt") {
      response.writeHead(200, { "content-disposition": 'attachment; filename="receipt.txt"' });
      response.end("Green tea 4.20 €\n");
      return;
    }
    const isThanks = pathname === "/thanks";
    // An absent or empty name becomes "stranger". For an unknown path the text stays undefined,
    // which leads to the 404 below.
    const [type, text] = isThanks
      ? ["text/html", thanks(new URLSearchParams(query).get("name") || "stranger")]
      : (ANSWERS.get(pathname) ?? ["text/plain", undefined]);
    const headers = { "content-type": `${type}; charset=utf-8`, "set-cookie": "visited=yes; Max-Age=86400" };
    response.writeHead(text === undefined ? 404 : 200, headers);
    response.end(text ?? "Not found");
  });
  // Turns a failed start into a rejection, so that main.mjs can recognise a taken port by its
  // code.
  await new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => resolve(undefined));
  });
  // With port 0 the system chooses a free port, which only the listening server can tell.
  const address = server.address();
  return {
    url: `http://localhost:${typeof address === "object" ? address?.port : port}/`,
    // Cuts open connections too, as a browser may keep some alive.
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
