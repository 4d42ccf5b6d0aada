// Reading back in a long conversation.
import { resolve } from "node:path";
import { expect, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { until } from "./support/until.ts";

const COUNT = 50;

const sizeTo = (page: BrowserPage, width: number, height: number) =>
  page.command("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });

/** Opens a conversation with these messages. Each text is a part. */
async function openConversation(messages: string[][], shown: string) {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  const { id } = (await program.call("POST", sessions, { body: { title: "A task" } })).body;
  for (const texts of messages) {
    const body = { parts: texts.map((text) => ({ type: "text", text })) };
    await program.call("POST", `${sessions}/${id}/message`, { body });
  }
  const page = await openPage(program.url);
  await isReady(page);
  await page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${id}" })`);
  await shows(page, shown);
  return page;
}

/** Makes a prompt with so many steps, each of which becomes a message. */
const stepsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => `/tool glob {"pattern":"no ${index}"}`).join("\n");

async function openLongConversation() {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  const create = async (title: string, texts: string[]): Promise<string> => {
    const { id } = (await program.call("POST", sessions, { body: { title } })).body;
    for (const text of texts) {
      const body = { parts: [{ type: "text", text: `${text}\n${"and so on ".repeat(60)}` }] };
      await program.call("POST", `${sessions}/${id}/message`, { body });
    }
    return id;
  };
  const short = await create("Short", ["Only this."]);
  const long = await create(
    "Long",
    Array.from({ length: COUNT }, (_, index) => `Letter no ${index + 1}.`),
  );
  const page = await openPage(program.url);
  await isReady(page);
  const open = async (id: string, shown: string) => {
    await page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${id}" })`);
    await shows(page, shown);
  };
  return {
    page,
    openLong: () => open(long, `Letter no ${COUNT}.`),
    openShort: () => open(short, "Only this."),
  };
}

/** The first line of the topmost message in sight. */
const topmost = (page: BrowserPage) =>
  page.evaluate(`(() => {
    const { top } = document.querySelector(".transcript").getBoundingClientRect();
    const shown = [...document.querySelectorAll(".prompt")].find((one) => one.getBoundingClientRect().bottom > top);
    return shown?.textContent.split("\\n")[0];
  })()`);

const press = (page: BrowserPage, key: string, init = "") =>
  page.evaluate(
    `(document.activeElement ?? document.body).dispatchEvent(
      new KeyboardEvent("keydown", { key: "${key}", bubbles: true, cancelable: true, ${init} }))`,
  );

test("earlier messages come by scrolling, a look elsewhere loses no place, and words are found anywhere", async () => {
  const { page, openLong, openShort } = await openLongConversation();
  await openLong();
  const countOf = () => page.evaluate(`document.querySelectorAll(".prompt").length`);
  await until("the person has scrolled to the beginning", async () => {
    await press(page, "PageUp");
    return (await countOf()) === COUNT;
  });
  await page.evaluate(`document.querySelectorAll(".prompt")[9].scrollIntoView()`);
  await until("it has moved", async () => (await topmost(page)) === "Letter no 10.");
  await openShort();
  await openLong();
  await until("the place is there again", async () => (await topmost(page)) === "Letter no 10.");

  await page.reload();
  await isReady(page);
  await openLong();
  await press(page, "f", "ctrlKey: true");
  await until("the search is there", () => page.evaluate(`document.activeElement?.type === "search"`));
  await page.type("letter no 7.");
  // The agent's answer repeats the words, so there are two places.
  await shows(page, "2 of 2");
  await page.press("Enter");
  await shows(page, "1 of 2");
  await until("it is in sight", async () =>
    page.evaluate(`(() => {
      const [range] = CSS.highlights.get("found-here") ?? [];
      const { top = -1 } = range?.getBoundingClientRect() ?? {};
      return top > 0 && top < innerHeight && String(range).toLowerCase() === "letter no 7.";
    })()`),
  );
  await press(page, "Escape");
  await until("nothing is marked", () => page.evaluate("CSS.highlights.size === 0"));
  await page.evaluate("document.activeElement.blur()");
  await press(page, "a");
  expect(await page.evaluate(`document.activeElement.matches(".composer textarea")`)).toBe(true);
});

test("what doesn't fill the window has more come by itself, also after the next start", async () => {
  const page = await openConversation([[stepsOf(90)]], "no 89");
  const isQuestionThere = () => page.evaluate(`document.querySelector(".prompt") !== null`);
  expect(await isQuestionThere()).toBe(false);
  await sizeTo(page, 1180, 4000);
  await until("the question is there", isQuestionThere);
  await page.reload();
  await until("the question is there again", isQuestionThere);
});

test("words are found at the beginning of a conversation that is too long for the page", async () => {
  const page = await openConversation([["/say Here it is"], [stepsOf(610)]], "no 609");
  await press(page, "f", "ctrlKey: true");
  await until("the search is there", () => page.evaluate(`document.activeElement?.type === "search"`));
  // Search for a word that the agent's answer doesn't contain.
  await page.type("/say here");
  await until("it is in sight", () =>
    page.evaluate(`(() => {
      const [range] = CSS.highlights.get("found-here") ?? [];
      const { top = -1 } = range?.getBoundingClientRect() ?? {};
      return top > 0 && top < innerHeight;
    })()`),
  );
});

test("the end stays in sight while the window gets other sizes", async () => {
  const { page, openLong } = await openLongConversation();
  await openLong();
  const below = `(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)(
    document.querySelector(".transcript"))`;
  // Change the size often, as when a person drags the window's border.
  for (let count = 0; count < 60; count++)
    await sizeTo(page, 500 + ((count * 331) % 900), 400 + ((count * 173) % 500));
  await sizeTo(page, 1180, 820);
  await until("the end is in sight", async () => Number(await page.evaluate(below)) < 2);
});
