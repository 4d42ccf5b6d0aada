// Returns the tools that this frame offers, as JSON. The site can forge all of it, so the reader must trust nothing.
async (maxTools, maxLength) => {
  const tools = await document.modelContext?.getTools?.();
  if (!Array.isArray(tools)) return "[]";
  const origin = window.origin === "null" ? "null" : location.origin;
  const own = tools.filter((tool) => tool.window === window).slice(0, maxTools);
  const text = JSON.stringify(
    own.map(({ name, title, description, inputSchema, annotations }) => ({
      name,
      title,
      description,
      inputSchema,
      annotations: annotations && {
        readOnlyHint: annotations.readOnlyHint === true,
        untrustedContentHint: annotations.untrustedContentHint === true,
      },
      origin,
    })),
  );
  if (typeof text !== "string" || text.length > maxLength) throw new Error("The tools cannot be read.");
  return text;
};
