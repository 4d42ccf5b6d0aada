// Runs in every frame of a tab: tells when the person writes something there that could be lost. Only they know whether
// it is sent, so the tab is spared as long as the document is there.
() => {
  /** Whoever has signed in or searched is done with what they have written for it. */
  const PASSING = `input:is([type=password], [type=search]), [role=searchbox], :is(search, [role=search]) *,
    :is([autocomplete$="-password"], [autocomplete~="username"], [autocomplete="one-time-code"])`;
  const isPassing = (field) => {
    if (field.matches(PASSING) || !field.matches("input")) return field.matches(PASSING);
    // The name of a sign-in stands right before the password.
    const fields = [...(field.form ?? field.getRootNode()).querySelectorAll("input:not([type=hidden])")];
    return fields[fields.indexOf(field) + 1]?.type === "password";
  };
  shell.noteEntry = (field) => {
    if (!isPassing(field)) shell.send("entered");
  };
  const note = (event) => {
    if (!event.isTrusted || shell.agent.isActing()) return;
    // The field with the keyboard is the person's from here on.
    shell.agent.written = undefined;
    shell.noteEntry(event.composedPath()[0]);
  };
  // Many editors write a text themselves, and no "input" follows.
  for (const type of ["beforeinput", "input", "paste"]) shell.listen(type, note, true);
};
