// Reads and writes the clipboard with all that a copy brings. Runs in pages of the app's own.
() => {
  /** The texts that the next "copy" event is to put on the clipboard. */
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
      const texts = Object.fromEntries(
        [...clipboardData.types]
          .map((type) => [type, clipboardData.getData(type)])
          .filter(([type, text]) => type !== "Files" && text),
      );
      return { texts, ...(picture && { picture: new Uint8Array(await picture.arrayBuffer()).toBase64() }) };
    },
    /** Needs a press of the user, or of the desktop process for them. */
    async write({ texts, picture }) {
      given = picture ? undefined : texts;
      if (given) document.execCommand("copy");
      // While a password field has the keyboard, the browser refuses this command, and `given` is still there.
      const isCopied = !picture && !given;
      given = undefined;
      if (isCopied) return;
      // This other way, the only one for pictures, takes no other types of text than these two.
      const kept = ["text/plain", "text/html"].filter((type) => texts[type]);
      const item = Object.fromEntries(kept.map((type) => [type, new Blob([texts[type]], { type })]));
      if (picture) item["image/png"] = new Blob([Uint8Array.fromBase64(picture)], { type: "image/png" });
      await navigator.clipboard.write([new ClipboardItem(item)]);
    },
  };
};
