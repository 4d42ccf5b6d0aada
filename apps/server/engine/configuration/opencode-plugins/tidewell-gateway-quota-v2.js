// Will explain the AI gateway's usage-limit answers in the second-generation engine. It registers nothing yet.
export default async () => ({});
