// Reads and writes the clipboard with all that a copy brings. Runs in pages of the app's own.
() => {
  let given;
  window.addEventListener(
    "copy",
    (event) => {
      if (!given) return;
      event.stopImmediatePropagation();
      event.preventDefault();
      for (const [type, text] of Object.entries(given)) event.clipboardData.setData(type, text);
      given = undefined;
    },
    true,
  );
  return {
    /** Reads what a "paste" event brings. */
    async read({ clipboardData }) {
      // Files are gone once the event is over.
      const picture = [...clipboardData.files].find(({ type }) => type === "image/png");
      const types = [...clipboardData.types].filter((type) => type !== "Files");
      const texts = Object.fromEntries(types.map((type) => [type, clipboardData.getData(type)]));
      return { texts, ...(picture && { picture: new Uint8Array(await picture.arrayBuffer()).toBase64() }) };
    },
    /** Needs a press of the user, or of the desktop process for them. */
    async write({ texts, picture }) {
      if (!picture) {
        given = texts;
        document.execCommand("copy");
        return;
      }
      // The only way for pictures takes no more than these two types beside them.
      const kept = ["text/plain", "text/html"].filter((type) => texts[type]);
      const item = Object.fromEntries(kept.map((type) => [type, new Blob([texts[type]], { type })]));
      item["image/png"] = new Blob([Uint8Array.fromBase64(picture)], { type: "image/png" });
      await navigator.clipboard.write([new ClipboardItem(item)]);
    },
  };
};
