// Will adjust requests for models that choose their own amount of thinking. It registers nothing yet.
export default async () => ({});
