// Measures how well the built-in browser's picture follows its page: frames per second in motion, the time from a click
// to a changed pixel, and the load that an idle page causes here. Run by hand, on a machine with nothing else to do.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { build } from "esbuild";

const SECONDS = 5;
const CLICKS = 30;
const PLACE = { x: 100, y: 50, width: 900, height: 700 };
const TEXT = "lorem ipsum dolor sit amet ".repeat(250);
const PAGES = {
  "/": "<body>app",
  "/moving": `<body style="margin:0">${TEXT}<script>
    let step = 0;
    (function move() { document.body.style.paddingTop = (step++ % 50) + "px"; requestAnimationFrame(move); })();
  </script>`,
  "/click": `<body style="margin:0;background:#fff">${TEXT}<script>
    let isDark = false;
    onmousedown = () => { isDark = !isDark; document.body.style.background = isDark ? "#000" : "#fff"; };
  </script>`,
};

const root = fileURLToPath(new URL("..", import.meta.url));
// In `dist`, beside the scripts that the shell puts into pages.
const bundle = join(root, "dist/bench-shell.js");
await build({
  stdin: {
    contents: `export * from "./apps/desktop/shell/index.ts"; export * from "./apps/desktop/shell/shell.fixture.ts";`,
    resolveDir: root,
    loader: "ts",
  },
  bundle: true,
  platform: "node",
  format: "esm",
  outfile: bundle,
  logLevel: "warning",
});
const shell = await import(String(pathToFileURL(bundle)));
rmSync(bundle);

const host = await shell.testHost();
const site = await shell.startSite(PAGES);
try {
  const window = await shell.createWindow({ host, title: "Bench", width: 1400, height: 900 });
  await window.page.load(`${site.url}/`);
  await window.show();
  const page = await shell.openPartition("persist:tidewell-browser", host).createPage();
  await page.load(`${site.url}/moving`);
  await shell.attachTabView(window, page).place(PLACE);
  const inWindow = (script) =>
    window.page.runInFrame(window.page.mainFrame, script, { world: shell.SHELL_WORLD });
  await inWindow(`globalThis.drawn = 0;
    { const { drawImage } = CanvasRenderingContext2D.prototype;
      CanvasRenderingContext2D.prototype.drawImage = function (...args) {
        drawn++;
        drawImage.apply(this, args);
        if (globalThis.onDrawn) onDrawn(this);
      }; } void 0`);

  await pause(1000);
  const before = await inWindow("drawn");
  const cpuMoving = await cpuShare(SECONDS * 1000);
  console.log(`frames a second in motion: ${((await inWindow("drawn")) - before) / SECONDS}`);
  console.log(`this process in motion: ${cpuMoving} % of a core`);

  await page.load(`${site.url}/click`);
  await pause(1000);
  const times = [];
  for (let click = 0; click < CLICKS; click++) {
    const change = inWindow(`new Promise((resolve) => {
      const light = (canvas) => canvas.getImageData(5, 690, 1, 1).data[0] > 127;
      globalThis.onDrawn = (canvas) => light(canvas) === ${click % 2 === 1} && resolve(performance.timeOrigin + performance.now());
    })`);
    await pause(100);
    const start = performance.timeOrigin + performance.now();
    const at = { x: 400, y: 700, button: "left", clickCount: 1 };
    void window.page.input.mouse({ type: "mousePressed", ...at });
    void window.page.input.mouse({ type: "mouseReleased", ...at });
    times.push((await change) - start);
  }
  times.sort((one, other) => one - other);
  const [median, late] = [0.5, 0.9].map((share) => Math.round(times[Math.floor(share * CLICKS)]));
  console.log(`click to changed pixel: median ${median} ms, nine of ten within ${late} ms`);
  console.log(`this process at rest: ${await cpuShare(SECONDS * 1000)} % of a core`);
} finally {
  site.close();
  await host.remove();
}

function pause(ms) {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

async function cpuShare(ms) {
  const before = process.cpuUsage();
  await pause(ms);
  const { user, system } = process.cpuUsage(before);
  return Math.round((user + system) / ms) / 10;
}
