// Loaded only where there is code to read: it is large.
export { parse } from "@babel/parser";
