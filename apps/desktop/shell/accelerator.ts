// Translates key combinations as menus write them ("CommandOrControl+Shift+T") into the form that the window's script
// compares.

const MODIFIERS: Record<string, string> = {
  command: "meta",
  cmd: "meta",
  super: "meta",
  meta: "meta",
  control: "ctrl",
  ctrl: "ctrl",
  commandorcontrol: process.platform === "darwin" ? "meta" : "ctrl",
  cmdorctrl: process.platform === "darwin" ? "meta" : "ctrl",
  alt: "alt",
  option: "alt",
  shift: "shift",
};
/**
 * "plus" needs a name of its own because "+" separates the parts.
 */
const KEYS: Record<string, string> = {
  plus: "+",
  "=": "+",
  esc: "escape",
  return: "enter",
  up: "arrowup",
  down: "arrowdown",
  left: "arrowleft",
  right: "arrowright",
};
const ORDER = ["ctrl", "alt", "meta", "shift"];

/**
 * The last part is the key, the others are modifiers. Their written order and repeats don't
 * matter, since the result follows ORDER: "Shift+Alt+Plus" and "Alt+Shift+Plus" both give
 * "alt+shift++".
 */
export function keyCombination(accelerator: string): string {
  const parts = accelerator.toLowerCase().split("+");
  const name = parts.pop() ?? "";
  const key = KEYS[name] ?? name;
  const held = parts.map((part) => MODIFIERS[part] ?? part);
  return [...ORDER.filter((modifier) => held.includes(modifier)), key].join("+");
}
