// Makes cookie databases as browsers leave them.
import { createCipheriv, hash } from "node:crypto";
import { copyFileSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "libsql";
import { deriveChromiumKey } from "./chromium-cookies.ts";
import type { FirefoxStoreCookie } from "./firefox-store.ts";

/** Writes a database as on macOS, encrypted with the password from the keychain. */
export function writeChromiumStore(path: string, password: string, cookies: FirefoxStoreCookie[]): void {
  mkdirSync(dirname(path), { recursive: true });
  const database = new Database(path);
  database.exec(`
    DROP TABLE IF EXISTS meta; CREATE TABLE meta (key, value); INSERT INTO meta VALUES ('version', '24');
    DROP TABLE IF EXISTS cookies;
    CREATE TABLE cookies (host_key, name, value, encrypted_value, path, is_secure, is_httponly, samesite, has_expires,
      is_persistent, expires_utc, last_access_utc);`);
  const key = deriveChromiumKey(password, { platform: "darwin" });
  for (const { host, name, value } of cookies) {
    const cipher = createCipheriv("aes-128-cbc", key, Buffer.alloc(16, " "));
    const sealed = [
      Buffer.from("v10"),
      cipher.update(hash("sha256", host, "buffer")),
      cipher.update(value),
      cipher.final(),
    ];
    database
      .prepare("INSERT INTO cookies VALUES (?, ?, '', ?, '/', 0, 1, -1, 0, 0, 0, 0)")
      .run(host, name, Buffer.concat(sealed));
  }
  database.close();
}

/** Copies the database in the middle of a change that is never finished. */
export function copyHalfWritten(path: string, copy: string): void {
  const database = new Database(path);
  database.exec("PRAGMA journal_mode = DELETE; PRAGMA cache_size = 1; BEGIN");
  database.exec("UPDATE moz_cookies SET value = value || 'x'");
  for (const suffix of ["", "-journal"]) copyFileSync(path + suffix, copy + suffix);
  database.close();
}
