// Will add the operating rules and a search of the product's documentation. It registers nothing yet.
export default async () => ({});
