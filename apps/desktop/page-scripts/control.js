// Runs one command on the control surface that the app's page offers to other programs of this computer.
async (command, inputText) => {
  const surface = globalThis.__tidewellControl;
  if (!surface) return { ok: false, error: "Velmora control surface is not available yet." };
  // Text that is not JSON throws here and rejects the call, unlike the other failures found here,
  // which return { ok: false, error }.
  const input = JSON.parse(inputText);
  const isText = (value) => typeof value === "string" && value.trim() !== "";
  // Does nothing on a surface without setEnabled. Only "snapshot", "actions" and "execute" call
  // it.
  const switchOn = () => surface.setEnabled?.(true);
  // Takes a function so that the surface is not touched until the id has proved to be text; an id
  // of "  " is refused.
  const withAffordance = (run) =>
    isText(input.id) ? run() : { ok: false, error: "Missing Velmora affordance id." };

  switch (command) {
    case "snapshot":
      switchOn();
      // The snapshot is spread last, so an `ok` of its own would win.
      return { ok: true, ...surface.snapshot() };
    case "actions":
      switchOn();
      return { ok: true, actions: surface.listActions() };
    case "context":
      return { ok: true, context: surface.context() };
    case "query":
      return withAffordance(() => surface.query(input));
    case "command":
      return withAffordance(() => surface.command(input));
    case "execute":
      if (!isText(input.actionId)) return { ok: false, error: "Missing Velmora actionId." };
      switchOn();
      return surface.execute(input.actionId, input.args ?? {});
    default:
      return { ok: false, error: `Unknown Velmora control command: ${command}` };
  }
};
