// Holds the place of plugins that the engine's configuration lists and that have nothing to do yet.
export default async () => ({});
