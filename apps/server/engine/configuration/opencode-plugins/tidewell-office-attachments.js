// Will make attached Office documents readable for the model. It registers nothing yet.
export default async () => ({});
