// Will let the agent work in the app's built-in browser. It registers nothing yet.
export default async () => ({});
