// The sixteen colours that programs can name, readable on both the light and the dark background.
import type { ITheme } from "@xterm/xterm";

/**
 * The last two digits of selectionBackground are its opacity: 0x40 is 64 of 255, about a quarter,
 * so what lies under the selection shows through. In this set brightWhite is darker than white,
 * which keeps it readable on a white background.
 */
const LIGHT: ITheme = {
  background: "#ffffff",
  foreground: "#1f2023",
  cursor: "#0f766e",
  selectionBackground: "#0f766e40",
  black: "#1f2023",
  red: "#b3261e",
  green: "#2e7d32",
  yellow: "#8a6100",
  blue: "#1d5fbf",
  magenta: "#96359c",
  cyan: "#0f766e",
  white: "#8b8d93",
  brightBlack: "#686a70",
  brightRed: "#d13c33",
  brightGreen: "#3c8f40",
  brightYellow: "#a17500",
  brightBlue: "#2f75dd",
  brightMagenta: "#ad4bb3",
  brightCyan: "#12897f",
  brightWhite: "#4b4d52",
};

/**
 * The selection is a little denser than in the light set: 0x4d is 77 of 255, about 30 percent.
 */
const DARK: ITheme = {
  background: "#1b1c1e",
  foreground: "#e9e9e6",
  cursor: "#5cc4b7",
  selectionBackground: "#5cc4b74d",
  black: "#3a3c41",
  red: "#f2a19a",
  green: "#9ccf93",
  yellow: "#e5c274",
  blue: "#92bdf5",
  magenta: "#d9a8e0",
  cyan: "#5cc4b7",
  white: "#d0d0cc",
  brightBlack: "#9fa1a7",
  brightRed: "#f7b8b2",
  brightGreen: "#b5deae",
  brightYellow: "#efd594",
  brightBlue: "#b0cff8",
  brightMagenta: "#e5c2ea",
  brightCyan: "#84d6cb",
  brightWhite: "#ffffff",
};

export function terminalTheme(isDark: boolean): ITheme {
  return isDark ? DARK : LIGHT;
}
