// What an organisation's cloud offers one member, as the desktop hands it to the server.

/** When the organisation last changed something: compared as text, never read as a time. */
export type ResourceStamp = string;

export interface ResourceSnapshot {
  organizationId: string;
  orgMemberId: string;
  teamIds: string[];
  resources: {
    /** By the provider's id in the cloud. */
    llmProviders: Record<string, ResourceStamp>;
    /** By the marketplace's id. */
    marketplaces: Record<string, MarketplaceSnapshot>;
  };
}

export interface MarketplaceSnapshot {
  lastUpdatedAt: ResourceStamp;
  plugins: PluginSnapshot[];
}

export interface PluginSnapshot {
  pluginId: string;
  lastUpdatedAt: ResourceStamp;
  configItems: ConfigItemSnapshot[];
}

export interface ConfigItemSnapshot {
  configItemId: string;
  lastUpdatedAt: ResourceStamp;
}

/** The layout of the model entries that cloud providers get in the engine's configuration. */
export const CLOUD_MODEL_CONFIG_VERSION = 2;
