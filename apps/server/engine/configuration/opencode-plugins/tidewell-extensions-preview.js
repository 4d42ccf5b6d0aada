// Will add app control, extension actions and the account's skills and automations. It registers nothing yet.
export default async () => ({});
