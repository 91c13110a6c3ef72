import { randomUUID } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";
import type { Region } from "#shared/cloud-protocol.ts";
import { noBody, routesOf } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { choicePage, simplePage } from "../choice-page.ts";
import type { Cloud } from "../cloud.ts";
import { pages } from "../families.ts";
import { goBack, isLoopback } from "../provider-pages.ts";
import { type OutsideChoice, type OutsideParty, partyAt, playedAddresses } from "./parties.ts";

const OUTSIDE_PAGE = "/sim/outside";

/** The setting under which application and pages find it. */
export const outsideStandIn = (gateways: Record<Region, string>): string =>
  `${gateways.Global}${OUTSIDE_PAGE}#${playedAddresses()}`;

const route = routesOf<Cloud>();

const TEXTS = {
  en: {
    lang: "en",
    title: (name: string) => `${name} asks for your consent`,
    text: (address: URL) => `This page stands in for ${placeOf(address)}. Morvane Tolv wants to use it in your name.`,
    allow: (who: string) => `Allow as ${who}`,
    other: { label: "Somebody else", confirm: "Allow as this one" },
    refuse: "Refuse",
    allowed: "Allowed",
    refused: "Refused",
    close: "You can close this page.",
    unknown: "Nobody plays this address",
  },
  zh: {
    lang: "zh-CN",
    title: (name: string) => `${name} 请求您的授权`,
    text: (address: URL) => `此页面代替 ${placeOf(address)}。Morvane Tolv 希望以您的名义使用它。`,
    allow: (who: string) => `以 ${who} 允许`,
    other: { label: "其他账号", confirm: "以此账号允许" },
    refuse: "拒绝",
    allowed: "已允许",
    refused: "已拒绝",
    close: "您可以关闭此页面。",
    unknown: "没有人扮演此地址",
  },
};

const textsFor = ({ "accept-language": languages = "" }: IncomingHttpHeaders) =>
  languages.startsWith("zh") ? TEXTS.zh : TEXTS.en;

const placeOf = ({ host, protocol }: URL) => host || protocol;

function asked(query: URLSearchParams): { address: URL; party: OutsideParty } | undefined {
  const address = URL.parse(query.get("address") ?? "");
  const party = address && partyAt(address);
  return address && party ? { address, party } : undefined;
}

/** Plays the outside services that the application opens: it says for whom, and whoever looks at it decides. */
export const outsidePages = pages([
  route("GET", OUTSIDE_PAGE, noBody, ({ query, headers }, cloud) => {
    const texts = textsFor(headers);
    const found = asked(query);
    if (!found) return simplePage({ lang: texts.lang, title: texts.unknown, text: "", status: 404 });
    const own = found.party.page?.({ address: found.address, cloud });
    if (own) return choicePage({ lang: "en", ...own, action: `${OUTSIDE_PAGE}/answer`, query });
    const known = cloud.state.accounts.flatMap(({ email, phone }) => email ?? phone ?? []);
    const identities = new Set([...(found.party.identities?.({ address: found.address, cloud }) ?? []), ...known]);
    return choicePage({
      lang: texts.lang,
      title: texts.title(found.party.name),
      text: texts.text(found.address),
      choices: [...identities].slice(0, 5).map((as) => ({ label: texts.allow(as), as })),
      otherAddress: { ...texts.other, type: "text" },
      cancel: texts.refuse,
      action: `${OUTSIDE_PAGE}/answer`,
      query,
    });
  }),
  route("GET", `${OUTSIDE_PAGE}/answer`, noBody, async ({ query, headers }, cloud) => {
    const texts = textsFor(headers);
    const found = asked(query);
    if (!found) return simplePage({ lang: texts.lang, title: texts.unknown, text: "", status: 404 });
    const as = query.get("as")?.trim() || undefined;
    const choice = { address: found.address, as, cloud };
    const done = { lang: texts.lang, title: as ? texts.allowed : texts.refused, text: texts.close };
    return (await found.party.settle?.(choice)) ?? leadBack(choice) ?? simplePage(done);
  }),
]);

/** As services do that were told where to return to. */
function leadBack({ address, as }: OutsideChoice): Reply | undefined {
  const back = address.searchParams.get("redirect_uri");
  if (!isLoopback(back)) return undefined;
  return as
    ? goBack(back ?? "", address.searchParams, "code", randomUUID())
    : goBack(back ?? "", address.searchParams, "error", "access_denied");
}
