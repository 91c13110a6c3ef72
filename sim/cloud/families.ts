import { AI_RESOURCE, DEVICE_RESOURCE, GATEWAY_STATUS } from "#shared/cloud-protocol.ts";
import type { Reader } from "#shared/readers.ts";
import { findRoute, routesOf } from "../http/routes.ts";
import type { Asked, Method, Route } from "../http/routes.ts";
import type { Incoming, Reply } from "../http/serve.ts";
import type { JournalEntry } from "../journal.ts";
import type { Cloud } from "./cloud.ts";
import { Refusal } from "./envelopes.ts";
import type { Envelope } from "./envelopes.ts";
import type { SignedBy } from "./signing.ts";
import type { Account } from "./state.ts";

/** What the journal learns about a request on its way. */
export type Note = Pick<JournalEntry, "executed" | "reason" | "unknown"> & {
  details: NonNullable<JournalEntry["details"]>;
};

export type Visitor = { cloud: Cloud };
export type Signer = Visitor & { signedBy: SignedBy };
export type Member = Visitor & { account: Account; session: string };

/** How a request shows who sent it. Throws a refusal when it doesn't. */
type Admission<Context> = (incoming: Incoming, cloud: Cloud, note: Note) => Context;

export const anyone: Admission<Visitor> = (_incoming, cloud) => ({ cloud });

export const signed: Admission<Signer> = (incoming, cloud, { details }) => {
  details["signed"] = false;
  const signedBy = cloud.signing.check(incoming, cloud.now());
  Object.assign(details, { signed: true, ...signedBy });
  return { cloud, signedBy };
};

const withBearer =
  (...resources: string[]): Admission<Member> =>
  ({ headers }, cloud, { details }) => {
    const claims = cloud.tokens.check(/^Bearer (.+)$/i.exec(headers.authorization ?? "")?.[1]);
    details["bearerSub"] = claims.sub;
    const account = cloud.accounts.byId(claims.sub);
    if (!account || !resources.includes(claims.aud)) throw new Refusal("unauthorized", "AUTH_TOKEN_INVALID");
    return { cloud, account, session: claims.sid };
  };

export const bearerOfAnyFamily = withBearer(DEVICE_RESOURCE, AI_RESOURCE);

const signedWith =
  (resource: string): Admission<Member> =>
  (incoming, cloud, note) => {
    signed(incoming, cloud, note);
    return withBearer(resource)(incoming, cloud, note);
  };

export const signedDeviceBearer = signedWith(DEVICE_RESOURCE);
export const signedAiBearer = signedWith(AI_RESOURCE);

type DataRoute<Context> = <const Path extends string, Body>(
  method: Method,
  path: Path,
  reader: Reader<Body>,
  answer: (asked: Asked<Path, Body>, context: Context) => unknown,
) => Route<Context>;

/** Undefined when the address isn't in this family. */
export type Family = (incoming: Incoming, cloud: Cloud, note: Note) => Promise<Reply> | undefined;

/**
 * Addresses that share the way of admission and the envelope. An endpoint answers plain data or throws a refusal:
 *
 *   family(signedDeviceBearer, gatewayEnvelope, (route) => [
 *     route("GET", "/api/vorn/v1/things/:id", noBody, ({ params }, { cloud, account }) => …),
 *   ])
 */
export function family<Context>(
  admit: Admission<Context>,
  envelope: Envelope,
  routes: (route: DataRoute<Context>) => Route<Context>[],
): Family {
  const route = routesOf<Context>();
  const table = routes((method, path, reader, answer) =>
    route(method, path, reader, async (asked, context) => ({
      status: 200,
      json: envelope.success(await answer(asked, context)),
    })),
  );
  const run = async (found: Found<Context>, incoming: Incoming, cloud: Cloud, note: Note): Promise<Reply> => {
    try {
      const reply = await found.route.run(incoming, found.params, admit(incoming, cloud, note));
      if (reply === "malformed") throw new Refusal("bad_request", "REQUEST_VALIDATION_FAILED");
      note.executed = true;
      return reply;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      note.reason = error.reason;
      return refused(envelope, error);
    }
  };
  return (incoming, cloud, note) => {
    const found = findRoute(table, incoming);
    return found && run(found, incoming, cloud, note);
  };
}

/** Addresses for a browser: no admission, no envelope. */
export function pages(table: Route<Cloud>[]): Family {
  return (incoming, cloud, note) => {
    const found = findRoute(table, incoming);
    note.executed = found !== undefined;
    return found?.route
      .run(incoming, found.params, cloud)
      .then((reply) => (reply === "malformed" ? { status: 400 } : reply));
  };
}

type Found<Context> = NonNullable<ReturnType<typeof findRoute<Context>>>;

export const refused = (envelope: Envelope, refusal: Refusal): Reply => ({
  status: GATEWAY_STATUS[refusal.code],
  json: envelope.failure(refusal),
});
