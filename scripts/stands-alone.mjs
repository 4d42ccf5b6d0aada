// Makes sure that a package runs on computers without Node. It contains the Node with which it was made, but on some
// systems that is only a small program, and most of Node lies in a library of the system.
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";

/** What every Linux desktop has: the C library and those of the compiler. */
const EVERYWHERE =
  /^(?:linux-vdso|linux-gate|ld-linux|ld-musl|libc|libm|libdl|libpthread|librt|libutil|libgcc_s|libstdc\+\+|libatomic)[.-]/;

/** Returns why the app in the folder would not start elsewhere, or undefined. */
export function whyNotAlone(resources) {
  const all = readdirSync(resources, { recursive: true, encoding: "utf8" });
  const names = all.filter((name) => name.endsWith(".node"));
  for (const name of ["node", ...names]) {
    const missing = librariesOf(join(resources, name)).filter((library) => !EVERYWHERE.test(library));
    if (missing.length > 0) return `${name} needs ${missing.join(", ")}, which other computers lack`;
  }
  const [first] = readdirSync(join(resources, "dist")).filter((name) => /^begin-.*\.js$/.test(name));
  const { status, stderr } = spawnSync(join(resources, "node"), [join(resources, "dist", first ?? "")], {
    env: { HOME: process.env.HOME, PATH: "/usr/bin:/bin" },
    encoding: "utf8",
  });
  return status === 0 ? undefined : `its first part doesn't start: ${stderr.trim()}`;
}

/** Returns the names of the libraries that a program loads. */
function librariesOf(program) {
  const { stdout } = spawnSync("ldd", [program], { encoding: "utf8" });
  return (stdout ?? "").split("\n").flatMap((line) => /^\s+(\S+)/.exec(line)?.[1]?.split("/").at(-1) ?? []);
}
