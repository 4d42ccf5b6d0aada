// What the engine takes of the MCP SDK. The build makes one file of it: its hundreds of small ones load three times as
// slowly, and every engine that has an MCP entry waits for them.
export { auth, discoverOAuthServerInfo } from "@modelcontextprotocol/sdk/client/auth.js";
export { Client } from "@modelcontextprotocol/sdk/client/index.js";
export { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
export { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
