// Will give sessions a title when the engine could not make one. It registers nothing yet.
export default async () => ({});
