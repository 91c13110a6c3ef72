import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { onTestFinished } from "vitest";

/** An MCP server at an address of this computer. It answers only those who show the token. */
export async function mcpServerForTest(token: string) {
  const tools = ["list_plants"];
  const server = createServer((incoming, answer) => {
    void (async () => {
      if (incoming.headers.authorization !== `Bearer ${token}`) return void answer.writeHead(401).end();
      const own = new McpServer({ name: "garden", version: "1" });
      for (const name of tools) own.registerTool(name, { description: "About plants" }, () => ({ content: [] }));
      const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
      await own.connect(transport);
      await transport.handleRequest(incoming, answer);
    })();
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return { tools, address: `127.0.0.1:${port}/mcp` };
}
