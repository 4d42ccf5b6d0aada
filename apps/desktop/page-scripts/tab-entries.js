// Runs in every frame of a tab, and follows what the person writes there: notes what the agent must not read, and tells
// what could be lost. Only the person knows whether it is sent, so the tab is spared as long as the document is there.
() => {
  /** Fields whose text was hidden when the person pressed something. They stay secret when the site shows it. */
  const secrets = new WeakSet();
  const known = [];
  const keepSecrets = (event) => {
    const roots = event.composedPath().filter((one) => one === document || one instanceof ShadowRoot);
    const fields = roots.flatMap((root) => [...root.querySelectorAll("input, textarea")]);
    const isHidden = (field) => getComputedStyle(field).getPropertyValue("-webkit-text-security") !== "none";
    for (const field of fields.filter((one) => !secrets.has(one) && isHidden(one))) {
      secrets.add(field);
      known.push(new WeakRef(field));
    }
  };
  shell.on("secrets", () => known.flatMap((one) => one.deref() ?? []));
  for (const type of ["keydown", "pointerdown"]) shell.listen(type, keepSecrets, true);

  /** Fields whose content nobody misses: searches, one-time codes, and sliders outside of forms, as of a film. */
  const PASSING = `input[type=search], [role=searchbox], :is(search, [role=search]) *,
    [autocomplete="one-time-code"], input[type=range]:not(form *)`;
  const isPassword = (field) =>
    secrets.has(field) || field.matches('[type=password], [autocomplete$="-password"]');
  const isName = (field) => {
    if (!field.matches("input") || field.matches('[autocomplete~="username"]')) return field.matches("input");
    // The name of a sign-in stands right before the password.
    const fields = [...(field.form ?? field.getRootNode()).querySelectorAll("input:not([type=hidden])")];
    const next = fields[fields.indexOf(field) + 1];
    return next !== undefined && isPassword(next);
  };
  const isTick = ({ type }) => type === "checkbox";
  /**
   * Tells whether a sign-in would have no use for this field beside the others. It has one line, for the name or a
   * code, and two ticks, to show the password and to stay signed in.
   */
  const isOneMore = (field, others) => {
    const alike = [...others].filter((one) => one !== field && isTick(one) === isTick(field));
    return alike.length > (isTick(field) ? 1 : 0);
  };
  const written = new Set();
  /** The fields right after a password that belong to the sign-in. Undefined once another one follows. */
  let after;
  const belongsToSignIn = (field, text) => {
    const isShort = isTick(field) || /^[\d ]{0,8}$/.test(field.value + text);
    const isNext = after !== undefined && (field.maxLength === 1 || !isOneMore(field, after));
    return isNext && field.matches("input") && isShort;
  };
  shell.noteEntry = (field, text = "") => {
    if (field.matches(PASSING)) return;
    if (isPassword(field)) {
      after = new Set();
      // If a single line was written before the password, it was the name, and all of this is a sign-in.
      if ([...written].some((one) => !one.matches("input") || isOneMore(one, written))) return;
      written.clear();
      shell.send("entered", false);
    } else if (belongsToSignIn(field, text)) after.add(field);
    else {
      after = undefined;
      written.add(field);
      if (!isName(field)) shell.send("entered", true);
    }
  };
  const note = (event) => {
    // Skip the "input" that follows typing: "beforeinput" has told of that, and a site's script can cause such an
    // "input".
    if (!event.isTrusted || shell.agent.isActing() || (event.type === "input" && event.inputType)) return;
    // The field with the keyboard is the person's from here on.
    shell.agent.written = undefined;
    shell.noteEntry(event.composedPath()[0], event.data ?? "");
  };
  // Many editors write a text themselves, and no "input" follows.
  for (const type of ["beforeinput", "input", "paste"]) shell.listen(type, note, true);
};
