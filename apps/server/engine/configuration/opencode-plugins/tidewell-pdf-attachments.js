// Will turn attached PDF files into text and page images. It registers nothing yet.
export default async () => ({});
