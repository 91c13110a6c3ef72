import { constant, filledText, matching, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { cloudApiEnvelope, Refusal } from "../envelopes.ts";
import { anyone, bearerOfAnyFamily, family } from "../families.ts";
import type { Connection } from "../state.ts";
import type { Attempt } from "./connectors.ts";
import { authorizationAddress } from "./outside-addresses.ts";
import { Page, withPages } from "./pages.ts";
import { guideRelease } from "./guide-release.ts";
import { isGoodCredential } from "./service-pages.ts";
import { type Service, SERVICES } from "./services.ts";

const BASE = "/agent/v1/api/connectors";
const MOST_IN_A_PAGE = 100;
const CAPABILITY = { client_capability: "connector_web_session_v1", client_capability_version: "1" };

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();

const accountOf = ({ id, service, name, status, generation, updatedAt }: Connection) => ({
  id,
  provider_id: service,
  account_alias: name,
  account_external_id: `${service}:${name}`,
  status,
  scopes: [],
  credential_generation: generation,
  updated_at: iso(updatedAt),
});

const AUTH = {
  oauth: { auth_type: "oauth", auth_flow: "oauth_redirect" },
  feishu: { auth_type: "oauth", auth_flow: "oauth_redirect" },
  window: { auth_type: "web_session", auth_flow: "client_webview_capture" },
  device: { auth_type: "device_local" },
};

function providerOf(service: Service, at: number, all: Connection[]) {
  const connections = all.filter((one) => one.service === service.id).map(accountOf);
  return {
    id: service.id,
    name: service.name,
    description: service.description,
    category: service.category,
    ...AUTH[service.signIn],
    capabilities: service.tools,
    default_scopes: [],
    default_policy_enabled: true,
    status: "active",
    sort_order: at,
    connection_count: connections.length,
    connections,
  };
}

/** Each region's own services come first. */
function offered(region: string): readonly Service[] {
  const isChinese = ({ name }: Service) => /\p{Script=Han}/u.test(name);
  const [first, then] = [SERVICES.filter(isChinese), SERVICES.filter((service) => !isChinese(service))];
  return region === "CN" ? [...first, ...then] : [...then, ...first];
}

/** The answer to whoever begins. */
export function opened(attempt: Attempt, url: string) {
  const { state, service, expiresAt, needsApplication } = attempt;
  const isWindow = service.signIn === "window";
  const path = `${BASE}/${isWindow ? "auth-sessions" : "oauth-states"}/${encodeURIComponent(state)}`;
  const authorizeUrl = authorizationAddress(attempt, url);
  return {
    state,
    authorize_url: authorizeUrl,
    expires_at: iso(expiresAt),
    ...AUTH[service.signIn],
    status_url: `${path}/status`,
    cancel_url: `${path}/cancel`,
    ...(isWindow
      ? { login_url: authorizeUrl, claim_url: `${path}/claim-completion`, ...CAPABILITY }
      : {
          poll_interval_ms: 1000,
          ...(needsApplication
            ? { authorization_method: "feishu_app_registration" }
            : {
                launch: {
                  version: 1,
                  adapter: "external_browser",
                  strategy: "standard_oauth",
                  fallback_url: authorizeUrl,
                },
              }),
        }),
  };
}

function statusOf(attempt: Attempt, url: string) {
  const { state, service, status, error, expiresAt, connection, needsApplication } = attempt;
  return {
    state,
    provider_id: service.id,
    status,
    ...(error && { last_error_code: error }),
    expires_at: iso(expiresAt),
    poll_interval_ms: 1000,
    ...(service.signIn === "feishu" && {
      authorize_url: authorizationAddress(attempt, url),
      authorization_method: needsApplication ? "feishu_app_registration" : "device_code",
      authorization_step: needsApplication ? "application_registration" : "user_authorization",
      ...(status === "pending" && {
        last_error_code: needsApplication ? "application_registration_pending" : "authorization_pending",
      }),
    }),
    ...(connection && {
      connection_id: connection.id,
      credential_generation: connection.generation,
      connection_updated_at: iso(connection.updatedAt),
    }),
  };
}

const begin = record({ callback_scheme: optional(matching(/^morvanedesktop(-global)?$/)) });
const hash = matching(/^[\da-f]{64}$/);
const anyBody = record({});

export const connectors = family(bearerOfAnyFamily, withPages, (route) => {
  const ends = (["oauth-states", "auth-sessions"] as const).flatMap((kind) => [
    route("GET", `${BASE}/${kind}/:state/status`, noBody, ({ params }, { cloud, account }) =>
      statusOf(cloud.connectors.attempt(params.state, account), cloud.url()),
    ),
    route("POST", `${BASE}/${kind}/:state/cancel`, anyBody, ({ params }, { cloud, account }) => {
      cloud.connectors.cancel(cloud.connectors.attempt(params.state, account));
      return {};
    }),
  ]);
  return [
    route("GET", BASE, noBody, ({ query }, { cloud, account }) => {
      const wanted = query.get("q")?.trim().toLowerCase() ?? "";
      const size = Math.min(Math.max(Number(query.get("page_size")) || 24, 1), MOST_IN_A_PAGE);
      const start = Number(query.get("cursor") ?? 0) || 0;
      if (!start) cloud.connectors.catalogueWasRead();
      const accounts = cloud.connectors.connectionsOf(account);
      // Those with accounts come first, so that nobody has to look for them.
      const has = ({ id }: Service) => Number(accounts.some(({ service }) => service === id));
      const found = offered(cloud.region)
        .filter(({ id, name, category }) => `${id} ${name} ${category}`.toLowerCase().includes(wanted))
        .toSorted((a, b) => has(b) - has(a));
      const next = start + size;
      const providers = found.slice(start, next).map((service, at) => providerOf(service, start + at, accounts));
      const more = next < found.length;
      return new Page(
        { providers, guide_release: guideRelease(cloud.region) },
        { has_more: more, total: found.length, ...(more && { next_cursor: String(next) }) },
      );
    }),
    route("POST", `${BASE}/:service/authorize`, begin, ({ params, body }, { cloud, account }) =>
      opened(cloud.connectors.open(account, params.service, undefined, body.callback_scheme), cloud.url()),
    ),
    route("POST", `${BASE}/me/:id/reauth`, begin, ({ params, body }, { cloud, account }) => {
      const connection = cloud.connectors.connection(account, params.id);
      return opened(cloud.connectors.open(account, connection.service, connection, body.callback_scheme), cloud.url());
    }),
    ...ends,
    route(
      "POST",
      `${BASE}/auth-sessions/:state/claim-completion`,
      record({ nonce: optional(hash, "main_nonce_sha256"), key: optional(hash, "main_proof_key_sha256") }),
      ({ params, body }, { cloud, account }) => {
        const attempt = cloud.connectors.attempt(params.state, account);
        return {
          state: attempt.state,
          completion_capability: cloud.connectors.claim(attempt, body.nonce ?? "", body.key ?? ""),
          completion_url: `/public/v1/api/connectors/auth-sessions/${encodeURIComponent(attempt.state)}/complete-web-session`,
          expires_at: iso(attempt.expiresAt),
          ...CAPABILITY,
        };
      },
    ),
    route("POST", `${BASE}/me/:id/revoke`, anyBody, ({ params }, { cloud, account }) => {
      cloud.connectors.revoke(cloud.connectors.connection(account, params.id));
      return {};
    }),
    route("DELETE", `${BASE}/me/:id`, noBody, ({ params }, { cloud, account }) => {
      cloud.connectors.remove(cloud.connectors.connection(account, params.id));
      return {};
    }),
    route("POST", `${BASE}/refresh-scan`, record({ reason: optional(text(64)) }), () => ({})),
    route("GET", `${BASE}/policies/:agent`, noBody, ({ params }, { cloud, account }) => ({
      policies: cloud.connectors.policiesOf(account, params.agent),
    })),
    route("PUT", `${BASE}/policies/:agent/:connector`, plainRecord, ({ params, body }, { cloud, account }) =>
      cloud.connectors.decide(account, params.agent, params.connector, body),
    ),
    route(
      "PUT",
      `${BASE}/policies/:agent/targets/:kind/:id`,
      plainRecord,
      ({ params: { agent, kind, id }, body }, { cloud, account }) =>
        cloud.connectors.decide(account, agent, `${kind}:${id}`, body),
    ),
  ];
});

/** Whoever completes an attempt shows the right to it in the body. */
export const connectorCompletion = family(anyone, cloudApiEnvelope, (route) => [
  route(
    "POST",
    "/public/v1/api/connectors/auth-sessions/:state/complete-web-session",
    record({
      completion_capability: filledText(4096),
      client_capability: constant(CAPABILITY.client_capability),
      client_capability_version: constant(CAPABILITY.client_capability_version),
      main_nonce: filledText(256),
      main_proof_key: filledText(256),
      cookie: optional(text()),
      authorization: optional(text()),
    }),
    ({ params, body }, { cloud }) => {
      const attempt = cloud.connectors.attempt(params.state);
      const { completion_capability: capability, main_nonce: nonce, main_proof_key: key } = body;
      if (!cloud.connectors.mayComplete(attempt, { capability, nonce, key })) {
        throw new Refusal("forbidden", "COMPLETION_REFUSED");
      }
      const name = isGoodCredential(attempt.service.id, body.authorization ?? body.cookie ?? "");
      if (!name) {
        cloud.connectors.refuse(attempt, "credential_refused");
        throw new Refusal("bad_request", "CREDENTIAL_REFUSED");
      }
      const connection = cloud.connectors.complete(attempt, name);
      return {
        state: attempt.state,
        provider_id: attempt.service.id,
        status: "active",
        connection_id: connection.id,
        credential_generation: connection.generation,
        connection_updated_at: iso(connection.updatedAt),
      };
    },
  ),
]);
