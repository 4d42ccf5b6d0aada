// Runs in the tabs' own world: reports what a site copies by script in the same way as what its user copies.
() => {
  const { write, writeText } = Clipboard.prototype;
  const own = {
    writeText(...args) {
      const put = (event) => {
        event.preventDefault();
        event.clipboardData.setData("text/plain", `${args[0]}`);
      };
      document.addEventListener("copy", put, true);
      const isCopied = args.length > 0 && document.execCommand("copy");
      document.removeEventListener("copy", put, true);
      return isCopied ? Promise.resolve() : Reflect.apply(writeText, this, args);
    },
    async write(...args) {
      const item = [...args[0]].find(({ types }) => types.includes("text/plain"));
      if (!item) return Reflect.apply(write, this, args);
      const text = await item.getType("text/plain");
      return own.writeText.call(this, await text.text());
    },
  };
  Object.assign(Clipboard.prototype, own);
};
