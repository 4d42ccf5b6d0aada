// Runs in the tabs' own world: tells `tab.js` when a site has copied something without an event.
() => {
  for (const name of ["write", "writeText"]) {
    const own = Clipboard.prototype[name];
    Clipboard.prototype[name] = async function (...args) {
      await Reflect.apply(own, this, args);
      window.dispatchEvent(new Event("tidewell:copied"));
    };
  }
};
