/**
 * Addresses that no real cloud or device has confirmed: this client and the simulated home agree on them, and nobody else
 * has said so. Each stands for all that is below it, and a part with ":" for any. Records and words of the same kind have
 * one home each, too: signing and tokens in `cloud-protocol.ts`, the proof of a device in `device-proof.ts`.
 */
export const UNCONFIRMED = [
  "/api/v1/agents/:agent/subagents/:id/interrupt",
  "/api/v1/apps/admin/drafts",
  "/api/v1/apps/admin/platform-actions",
  "/api/v1/apps/admin/recycled",
  "/api/v1/apps/admin/usage",
  "/api/v1/apps/:app/dedicated-session",
  "/api/v1/apps/:app/guide",
  "/api/v1/apps/:app/lifecycle",
  "/api/v1/apps/:app/logs",
  "/api/v1/apps/:app/rollback",
  "/api/v1/apps/:app/source",
  "/api/v1/apps/:app/versions/:commit/diff",
  "/api/v1/auth/exchange",
  "/api/v1/channel/channels",
  "/api/v1/channel/dingtalk",
  "/api/v1/channel/hosted/cleanup",
  "/api/v1/channel/slack/byo/app-token",
  "/api/v1/channel/slack/shared",
  "/api/v1/channel/wecom",
  "/api/v1/channel/:id/feishu/send",
  "/api/v1/channel/:id/pairing",
  "/api/v1/channel/:id/toggle",
  "/api/v1/chat/search",
  "/api/v1/connectors/account-usage",
  "/api/v1/connectors/accounts/runtime/clear",
  "/api/v1/connectors/chat/readiness",
  "/api/v1/diagnostics/analysis-plan",
  "/api/v1/diagnostics/log-upload",
  "/api/v1/file/document/retry",
  "/api/v1/file/face/clusters/:id/merge",
  "/api/v1/file/folder/stat",
  "/api/v1/file/index/ai-search",
  "/api/v1/file/index/category-counts",
  "/api/v1/file/index/similar-images",
  "/api/v1/file/index/time-buckets",
  "/api/v1/file/map/consent",
  "/api/v1/file/pipelines",
  "/api/v1/file/snapshot",
  "/api/v1/file/spaces/eject",
  "/api/v1/file/tasks",
  "/api/v1/file/voice/reconciliation",
  "/api/v1/hardware-connectors/cameras/agents",
  "/api/v1/hardware-connectors/cameras/capabilities",
  "/api/v1/hardware-connectors/cameras/recordings/active",
  "/api/v1/hardware-connectors/cameras/test-draft",
  "/api/v1/hardware-connectors/cameras/:id/monitoring/policies",
  "/api/v1/hardware-connectors/catalog",
  "/api/v1/hardware-connectors/powershell/computers/:node/agent-usage",
  "/api/v1/hardware-connectors/printers/agents",
  "/api/v1/media/favorites",

  "/agent/v1/api/connectors/publications",
  "/agent/v1/api/connectors/refresh-scan",
  "/agent/v1/api/devices/:sn/remote-assistance",
  "/agent/v1/api/office/layouts",
  "/api/vorn/v1/agent-transfers",
  "/api/vorn/v1/cloud/booster-orders",
  "/api/vorn/v1/cloud/boosters",
  "/api/vorn/v1/cloud/checkouts",
  "/api/vorn/v1/cloud/models",
  "/api/vorn/v1/cloud/plans",
  "/api/vorn/v1/cloud/subscriptions/credit-quotes",
  "/api/vorn/v1/cloud/user-config",
  "/api/vorn/v1/devices/:sn/im",
  "/api/vorn/v1/me/identities",
  "/api/vorn/v1/me/mfa",
  "/v1/api/cloudhost/codes",
  "/v1/api/cloudhost/hosts",
  "/v1/api/cloudhost/my-hosts",
  "/v1/api/feedback",
  "/v1/api/notifications/cloud-host-popup/shown",
  "/v1/api/notifications/preferences",
  "/v1/api/notifications/read-all",
] as const;

type Names = Partial<Record<(typeof UNCONFIRMED)[number], string>>;

/**
 * What a real one calls them. Whoever meets one writes its address here, with the same parts in the same order: then every
 * request goes there, and the simulated home answers there, too.
 */
const CONFIRMED: Names = {};

const expressionOf = (address: string) => new RegExp(`^${address.replace(/:\w+/g, "([^/?]+)")}(?=[/?]|$)`);

function renamed(address: string, from: string, to: string): string {
  let at = 0;
  return address.replace(
    expressionOf(from),
    to.replace(/:\w+/g, () => `$${++at}`),
  );
}

/** Where a request to one of our addresses really goes. */
export const theirAddress = (address: string, names: Names = CONFIRMED): string =>
  Object.entries(names).reduce((now, [ours, theirs]) => renamed(now, ours, theirs), address);

export const ourAddress = (address: string, names: Names = CONFIRMED): string =>
  Object.entries(names).reduce((now, [ours, theirs]) => renamed(now, theirs, ours), address);

export const isUnconfirmed = (path: string): boolean =>
  UNCONFIRMED.some((address) => !(address in CONFIRMED) && expressionOf(address).test(path));
