// In the tabs' own world: lets what a site copies by script be heard like what its user copies.
() => {
  const { writeText } = Clipboard.prototype;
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
  };
  Clipboard.prototype.writeText = own.writeText;
};
