// The name by which the tools in `person-files/` still know this function.
export { asStored as pathAsThere } from "@tidewell/base/stored-name.ts";
