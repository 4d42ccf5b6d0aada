// Will explain the usage-limit answers of the organisation's AI gateway. It registers nothing yet.
export default async () => ({});
