// Runs in a tab: names the site's icon, and draws the icon's file into a small picture.
() => {
  if (window !== window.top) return;
  const SIZE = 32;

  shell.on("icon-address", () => {
    const links = [...document.querySelectorAll("link")].filter((link) => link.matches("[rel~=icon][href]"));
    // Only the declared type counts: a link to icon.svg without one gets no preference, and the
    // first link wins.
    const link = links.find(({ type }) => /svg|png/.test(type)) ?? links[0];
    if (link) return link.href;
    return /^http/.test(location.protocol) ? new URL("/favicon.ico", location.href).href : null;
  });

  shell.on("icon-drawn", async (base64) => {
    const bytes = Uint8Array.fromBase64(base64);
    // An SVG file begins with "<" (0x3c). createImageBitmap cannot decode SVG from a blob, so such
    // a file goes through an image element.
    const isText = bytes[0] === 0x3c;
    const file = new Blob([bytes], { type: isText ? "image/svg+xml" : "" });
    const image = isText ? await drawing(file) : await createImageBitmap(file);
    const canvas = document.createElement("canvas");
    canvas.width = SIZE;
    canvas.height = SIZE;
    canvas.getContext("2d").drawImage(image, 0, 0, SIZE, SIZE);
    return canvas.toDataURL("image/png");
  });

  const drawing = async (file) => {
    const image = new Image();
    image.src = URL.createObjectURL(file);
    // Drawing an image that has not loaded would leave the canvas empty. A broken file rejects
    // here, which fails "icon-drawn" too.
    await image.decode();
    return image;
  };
};
