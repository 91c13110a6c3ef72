import { createHash } from "node:crypto";
import { browserHostPartitionName } from "#shared/pc-node.ts";
import type { AccountSession, DesktopAccountScope } from "../account-session/account-session.ts";
import { Refusal } from "./answers.ts";

export const partitionOf = (ownerId: string): string =>
  browserHostPartitionName(createHash("sha256").update(ownerId).digest("hex"));

export type Owner = { partition: string; scope: DesktopAccountScope };

/**
 * Rights belong to the account that is signed in now, as the host itself knows it. Whoever names another one, or an
 * earlier one, has none.
 */
export function ownerOf(account: AccountSession, partition: string): Owner {
  const scope = account.captureDesktopAccountScope();
  if (!scope || partitionOf(scope.ownerId) !== partition)
    throw new Refusal("pc_account_changed", "this account isn't signed in here");
  return { partition, scope };
}
