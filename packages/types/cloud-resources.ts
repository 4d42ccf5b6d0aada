// The resources that an organisation's cloud offers to one member, in the form that the desktop hands to the server.

/** Time of the organisation's last change. Only compared as a text, never read as a time. */
export type ResourceStamp = string;

export interface ResourceSnapshot {
  organizationId: string;
  orgMemberId: string;
  teamIds: string[];
  resources: {
    /** Stamps by the provider's id in the cloud. */
    llmProviders: Record<string, ResourceStamp>;
    /** Marketplaces by their ids. */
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

/** Version of the form in which cloud models stand in the engine's configuration. */
export const CLOUD_MODEL_CONFIG_VERSION = 2;
