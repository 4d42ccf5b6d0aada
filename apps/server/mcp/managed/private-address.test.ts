import { expect, test } from "vitest";
import { isLocalManagedMcpPrivateAddress } from "./private-address.ts";

const PRIVATE = [
  "0.0.0.0 10.1.2.3 100.64.0.1 100.127.255.255 127.0.0.1 169.254.169.254 172.16.0.1 172.31.255.255",
  "192.0.0.1 192.0.0.9 192.0.2.1 192.88.99.1 192.168.1.10 198.18.0.1 198.19.255.255 198.51.100.1",
  "203.0.113.1 224.0.0.1 255.255.255.255",
  ":: ::1 ::8.8.8.8 ::ffff:10.0.0.1 ::ffff:a00:1 ::ffff:0:10.0.0.1 64:ff9b::10.0.0.1 2002:a00:1::",
  "fc00::1 fdff::1 fe80::1 fe80::1%eth0 2606:4700::1%eth0 fec0::1 ff02::1 100::1",
  "2001:db8::1 2001:2::1 2001:10::1 2001:2f:ffff::1",
  "localhost example.com 2130706433 127.1 [::1]",
].flatMap((line) => line.split(" "));

const PUBLIC = [
  "8.8.8.8 100.63.255.255 100.128.0.1 172.15.0.1 172.32.0.1 192.0.1.1 198.17.0.1 198.20.0.1 203.0.114.1",
  "2606:4700:4700::1111 ::ffff:8.8.8.8 ::ffff:0:8.8.8.8 64:ff9b::8.8.8.8 2002:808:808:: 2001:2:1::1",
  "2001:4860:4860::8888 100:1::1 2606:4700:0:0:0:0:0:1",
].flatMap((line) => line.split(" "));

test("private and reserved addresses, and texts that are none, are told from public ones", () => {
  // Collecting the misjudged entries, instead of asserting one by one, makes a failure print
  // exactly the addresses that went wrong.
  expect(PRIVATE.filter((address) => !isLocalManagedMcpPrivateAddress(address))).toEqual([]);
  expect(PUBLIC.filter(isLocalManagedMcpPrivateAddress)).toEqual([]);
});
