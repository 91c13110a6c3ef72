import { isPlayedBy } from "#shared/outside-stand-in.ts";
import type { Reply } from "../../http/serve.ts";
import { paymentParties } from "../billing/provider-pages.ts";
import type { Cloud } from "../cloud.ts";
import { playVault } from "../../vault.ts";
import { connectorParties } from "../connectors/outside-parties.ts";
import { messengerParties } from "../hosted-messengers.ts";

export type OutsideChoice = {
  address: URL;
  /** Who allows it; undefined when it was refused. */
  as: string | undefined;
  cloud: Cloud;
};

export type OutsideParty = {
  name: string;
  /** Hosts, ".example.com" for all below a name, "tg:" for a scheme. */
  at: string[];
  /** Who can be chosen, beside the accounts that this cloud knows. */
  identities?: (asked: Omit<OutsideChoice, "as">) => string[];
  /** What its page says and offers, where it isn't about consent. */
  page?: (asked: Omit<OutsideChoice, "as">) => {
    title: string;
    text: string;
    choices: { label: string; as: string }[];
    cancel: string;
  };
  /** What follows from the choice. Without an answer the page leads back to where the address says, as most services do. */
  settle?: (choice: OutsideChoice) => Reply | void | Promise<Reply | void>;
};

/** Who is played when the application opens an outside page. Each feature adds its parties. */
export const outsideParties: readonly OutsideParty[] = [
  ...messengerParties,
  {
    name: "Obsidian",
    at: ["obsidian:"],
    settle: ({ address, as }) => playVault(address.href, { refuses: as === undefined }),
  },
  ...connectorParties,
  ...paymentParties,
];

export const playedAddresses = (): string => outsideParties.flatMap(({ at }) => at).join(",");

export const partyAt = (address: URL): OutsideParty | undefined =>
  outsideParties.find(({ at }) => isPlayedBy(address, at));
