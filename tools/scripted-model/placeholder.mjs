// A plugin of the engine. With it, the scripted model answers newcomers until they have a provider of their own.
import { startScriptedModel } from "./model.mjs";

/** The app's page recognises the provider by this id. */
const PROVIDER = "placeholder";

const INTRODUCTION = `I am not a language model, only a short script that stands in for one. What you write to me stays on this computer, until the conversation goes on with a provider's model.

For real answers enter a provider's key under "Settings", "Models", or start with it in the environment, such as \`ANTHROPIC_API_KEY\`. I then give way by myself.

Until then you can have me use the agent's real tools: \`/write notes.md Hello\`, \`/read notes.md\`, \`/run ls\`. \`/tools\` lists them all.

`;

/** The scripted model, which all folders of an engine share. */
let started;

export default async ({ client }) => {
  started ??= startScriptedModel({ introduction: INTRODUCTION });
  const { provider } = await started;
  return {
    async config(config) {
      config.provider = { ...config.provider, [PROVIDER]: provider };
    },

    // Switch to the person's own provider. By itself, the engine prefers a provider from its settings to one whose key
    // lies only in the environment or in its own store. A conversation also keeps its last model.
    async "chat.message"(_asked, { message }) {
      if (message.model.providerID === PROVIDER)
        message.model = (await findOwnModel(client)) ?? message.model;
    },
  };
};

async function findOwnModel(client) {
  const { data } = await client.config.providers();
  const own = data.providers.find(({ id }) => id !== PROVIDER);
  const models = own ? [own.models[data.default[own.id]], ...Object.values(own.models)] : [];
  const model = models.find((one) => one?.capabilities.toolcall);
  return model && { providerID: own.id, modelID: model.id };
}
