import { createServer } from "node:http";
import { createProxyServer } from "http-proxy-3";

/** Forwards everything to the address, and answers its port and what ends it. */
export default async function openProxy(target) {
  const proxy = createProxyServer({ target });
  const server = createServer((request, response) => proxy.web(request, response));
  server.keepAliveTimeout = 0;
  await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    port: server.address().port,
    end: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}
