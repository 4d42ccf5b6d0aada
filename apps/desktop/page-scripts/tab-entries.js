// Runs in every frame of a tab: tells while something stands in the page that was entered there. Such a page must not go
// by itself, as the words would go with it.
() => {
  const LOOK_MS = 1_000;
  /** The fields in which something was entered. */
  const entered = new Set();
  let looking;

  const isTicked = ({ type }) => type === "checkbox" || type === "radio";
  // A site empties or removes a field once it has taken what stood there.
  const isEmpty = (field) => !isTicked(field) && String(field.value ?? field.textContent).trim() === "";
  const look = () => {
    for (const field of entered) if (!field.isConnected || isEmpty(field)) entered.delete(field);
    if (entered.size > 0) return;
    clearInterval(looking);
    looking = undefined;
    shell.send("entered", false);
  };
  shell.noteEntry = (field) => {
    entered.add(field);
    if (looking !== undefined) return;
    looking = setInterval(look, LOOK_MS);
    shell.send("entered", true);
  };
  shell.listen("input", (event) => event.isTrusted && shell.noteEntry(event.composedPath()[0]), true);
};
