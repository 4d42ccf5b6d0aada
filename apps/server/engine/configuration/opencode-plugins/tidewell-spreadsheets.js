// Will make attached spreadsheets readable for the model. It registers nothing yet.
export default async () => ({});
