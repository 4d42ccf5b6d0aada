// The parts of the MCP SDK that the engine uses. The build bundles them into one file: the SDK's hundreds of small
// files load three times as slowly, and every engine with an MCP entry waits for them.
export { auth, discoverOAuthServerInfo } from "@modelcontextprotocol/sdk/client/auth.js";
export { Client } from "@modelcontextprotocol/sdk/client/index.js";
export { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
export { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
