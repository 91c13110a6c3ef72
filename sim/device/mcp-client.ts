import { isRecord } from "#shared/readers.ts";

type Fields = Record<string, unknown>;
export type Tool = { name: string; description?: string; risk_level: string; source: string };

const LONGEST_MS = 5000;
const MOST_BYTES = 4_000_000;

/** The credentials of a connection, as its server wants to see them. */
export function headersOf({
  auth_kind: kind,
  secret,
  auth_username,
  auth_headers,
  request_headers,
}: Fields): Record<string, string> {
  const own = isRecord(request_headers) ? (request_headers as Record<string, string>) : {};
  const [word = "", name = ""] = [secret, auth_username].map((one) => (typeof one === "string" ? one : undefined));
  if (kind === "bearer") return { ...own, authorization: `Bearer ${word}` };
  if (kind === "basic") return { ...own, authorization: `Basic ${btoa(`${name}:${word}`)}` };
  return kind === "header" && isRecord(auth_headers) ? { ...own, ...(auth_headers as Record<string, string>) } : own;
}

/** Answers come as JSON or as a stream of events, one of which is the answer. */
async function answerOf(response: Response, id: number): Promise<Fields> {
  const text = (await response.text()).slice(0, MOST_BYTES);
  const isStream = response.headers.get("content-type")?.includes("text/event-stream");
  const messages = isStream
    ? text.split("\n").flatMap((line) => (line.startsWith("data:") ? [line.slice(5)] : []))
    : [text];
  for (const message of messages) {
    const value: unknown = JSON.parse(message);
    if (isRecord(value) && value["id"] === id && isRecord(value["result"])) return value["result"];
  }
  throw new Error("no answer");
}

/** Asks an MCP server for its tools, as every client does. */
export async function listTools(address: string, headers: Record<string, string>): Promise<Tool[]> {
  let session: string | undefined;
  const send = async (message: Fields) => {
    const response = await fetch(address, {
      method: "POST",
      redirect: "error",
      signal: AbortSignal.timeout(LONGEST_MS),
      headers: {
        ...headers,
        "content-type": "application/json",
        accept: "application/json, text/event-stream",
        ...(session && { "mcp-session-id": session }),
      },
      body: JSON.stringify({ jsonrpc: "2.0", ...message }),
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    session = response.headers.get("mcp-session-id") ?? session;
    return response;
  };
  const clientInfo = { name: "device", version: "1" };
  const hello = { protocolVersion: "2025-06-18", capabilities: {}, clientInfo };
  await answerOf(await send({ id: 1, method: "initialize", params: hello }), 1);
  await (await send({ method: "notifications/initialized" })).text();
  const { tools } = await answerOf(await send({ id: 2, method: "tools/list", params: {} }), 2);
  return (Array.isArray(tools) ? tools : []).flatMap((tool) =>
    isRecord(tool) && typeof tool["name"] === "string"
      ? {
          name: tool["name"],
          description: typeof tool["description"] === "string" ? tool["description"] : "",
          risk_level: isRecord(tool["annotations"]) && tool["annotations"]["readOnlyHint"] === true ? "read" : "write",
          source: "mcp",
        }
      : [],
  );
}
