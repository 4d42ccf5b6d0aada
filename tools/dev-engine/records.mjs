// Reads values from outside in the expected type.

export const isRecord = (value) => typeof value === "object" && value !== null && !Array.isArray(value);
export const asRecord = (value) => (isRecord(value) ? value : Object.create(null));
export const asList = (value) => (Array.isArray(value) ? value : []);

/** Without a prototype, so that "__proto__" is an ordinary key. */
export function mapRecord(record, change) {
  const result = Object.create(null);
  for (const [key, value] of Object.entries(asRecord(record))) result[key] = change(value, key);
  return result;
}
