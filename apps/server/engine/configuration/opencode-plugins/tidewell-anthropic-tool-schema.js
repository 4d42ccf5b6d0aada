// Will adjust tool schemas for models that accept only a part of JSON Schema. It registers nothing yet.
export default async () => ({});
