import { expect, test } from "vitest";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { trackEvent, trackWith } from "../index.ts";
import { getCloudDirectConfig } from "./config.ts";
import { buildEnvelope } from "./envelope.ts";
import { buildSecurePayload } from "./payload.ts";
import { sendCloudDirectEvent } from "./send.ts";

const event = { domain: "credits", name: "tolv_credits_insufficient", properties: { scene: "chat", source: "x" } };

test("the gateway alone can read an event, and takes none that was changed or locked for somebody else", async () => {
  const { home } = await signedInPage();
  const { tracked } = home.clouds.Global;
  await Promise.all([sendCloudDirectEvent(event), sendCloudDirectEvent(event)]);
  expect(tracked).toHaveLength(2);
  const [one, other] = tracked.map((sent) => sent.event);
  expect(one?.["logId"]).not.toBe(other?.["logId"]);
  expect(one).toMatchObject({
    appId: "lcv_gxb_174",
    type: "manual",
    events: [{ domain: "credits", properties: { event_name: event.name, scene: "chat", source: "desktop" } }],
  });

  const { endpoint, ...keys } = getCloudDirectConfig();
  const envelope = buildEnvelope(event, "a", {});
  expect(Object.keys(JSON.parse(envelope) as object)).not.toContain("userId");
  const { body, headers } = await buildSecurePayload(envelope, keys);
  expect(atob(body).length).toBe(new TextEncoder().encode(envelope).length + 28);
  const send = async (given: object) =>
    (await fetch(endpoint, { method: "POST", body, headers: { ...headers, ...given } })).status;
  expect([await send({}), await send({ "X-Signature": "0".repeat(64) })]).toEqual([200, 401]);
  const wrong = await buildSecurePayload(envelope, { ...keys, platformKey: "???" });
  expect(await send({ "X-Signature": wrong.headers["X-Signature"] })).toBe(401);
});

test("without a device events go to the gateway, but never against the user's will or with somebody's words", async () => {
  const { home } = await signedInPage();
  const { tracked } = home.clouds.Global;
  let may = false;
  trackWith({ device: () => undefined, mayTellCloud: () => may });
  trackEvent("app", "a");
  may = true;
  trackEvent("app", "b", { note: "Dear Anna", mail: "anna@example.org", count: 2 });
  await expect.poll(() => tracked).toHaveLength(1);
  expect(tracked[0]?.raw).not.toMatch(/Anna|anna/);
  expect(tracked[0]?.event["events"]).toMatchObject([{ properties: { event_name: "b", count: 2 } }]);
  trackWith({ device: () => undefined, mayTellCloud: () => false });
});
