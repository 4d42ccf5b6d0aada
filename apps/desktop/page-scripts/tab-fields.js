// Runs in every frame of a tab: reports the use of fields with a calendar, a palette or suggestions. The browser would
// open these where nobody sees them, so the app shows its own.
() => {
  const PICKED = /^(color|date|datetime-local|month|time|week)$/;
  /** Width of the arrow at the end of a field, which opens its list. */
  const ARROW_PX = 28;
  const MAX_OPTIONS = 100;
  let asking;

  const optionsOf = ({ list, value }) => {
    const options = [...(list?.options ?? [])].filter((option) => !option.disabled);
    const isLike = ({ value: other, label }) =>
      `${other}\n${label}`.toLowerCase().includes(value.toLowerCase());
    const like = options.filter(isLike);
    return (like.length > 0 ? like : options)
      .slice(0, MAX_OPTIONS)
      .map((option) => [option.value, option.label]);
  };
  const ask = (event, field) => {
    const isPicked = PICKED.test(field.type);
    const options = isPicked ? [] : optionsOf(field);
    if (!isPicked && options.length === 0) return;
    event.preventDefault();
    asking = field;
    const { type, value, min, max, step } = field;
    const { left, top, width, height } = field.getBoundingClientRect();
    // Only the document around a frame knows where the frame lies.
    const place = window === window.top ? { x: left, y: top, width, height } : null;
    shell.send("field", { type: isPicked ? type : null, value, min, max, step, options, place });
  };
  const fieldOf = (event) => {
    const [field] = event.composedPath();
    const isField =
      event.isTrusted && field instanceof HTMLInputElement && !field.disabled && !field.readOnly;
    return isField ? field : undefined;
  };
  shell.listen(
    "click",
    (event) => {
      const field = fieldOf(event);
      if (!field) return;
      const isRightToLeft = getComputedStyle(field).direction === "rtl";
      const fromEnd = isRightToLeft ? event.offsetX : field.clientWidth - event.offsetX;
      if (field.type === "color" || fromEnd < ARROW_PX) ask(event, field);
    },
    true,
  );
  shell.listen(
    "keydown",
    (event) => {
      const field = fieldOf(event);
      const isAsking =
        event.key === "ArrowDown" && (event.altKey || (field?.list && !PICKED.test(field.type)));
      if (field && isAsking) ask(event, field);
    },
    true,
  );
  shell.on("field-value", (value) => {
    if (!asking?.isConnected) return;
    asking.value = value;
    for (const type of ["input", "change"]) asking.dispatchEvent(new Event(type, { bubbles: true }));
    shell.noteEntry(asking);
  });
};
