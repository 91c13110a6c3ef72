import { expect, test } from "vitest";
import { chatContractRequestHeaders } from "./chat-contract-http.ts";

const agent = "/api/v1/chat/agents/a";
test.each([
  ["GET", "/api/v1/chat/sessions?limit=1", true],
  ["get", `${agent}/sessions/s/history`, true],
  ["GET", `${agent}/sessions/s/turns/t/activities`, true],
  ["GET", `${agent}/produced-files`, true],
  ["GET", "/api/v1/file/view?path=/a", true],
  ["GET", `${agent}/sessions/s/connectors`, false],
  ["GET", `${agent}//sessions`, false],
  ["HEAD", "/api/v1/file/view", false],
  ["POST", "/api/v1/chat/sessions", true],
  ["PATCH", "/api/v1/connectors/chat/agents/a/sessions/s/settings", true],
  ["POST", "/api/v1/agents/a/goal/control", true],
  ["POST", "/api/v1/file/list", false],
])("%s %s belongs to the chat contract: %s", (method, path, belongs) => {
  expect(chatContractRequestHeaders(path, method)).toEqual(belongs ? { "X-Morvane-Chat-Contract": "4" } : {});
});
