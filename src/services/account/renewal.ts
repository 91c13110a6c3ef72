import { requireNoOtherSession, type Standing } from "#src/utils/session/index.ts";

type Token = string | undefined;
type Road<Answer> = {
  send: (token: Token) => Promise<Answer>;
  /** Whether another token may help. */
  isRefused: (answer: Answer) => boolean | Promise<boolean>;
  /** Another token in place of the refused one; none when the user has to sign in. */
  replace: (refused: Token) => Promise<Token>;
};

/**
 * Sends a request with a token of the account. What came with one that the cloud refuses never ran, so it is sent once
 * more with another one, but never for somebody who has signed in meanwhile.
 */
export async function sendRenewing<Answer>(standing: Standing, token: Token, road: Road<Answer>): Promise<Answer> {
  const answer = await road.send(token);
  if (!(await road.isRefused(answer))) return answer;
  requireNoOtherSession(standing);
  const other = await road.replace(token);
  requireNoOtherSession(standing);
  return other ? road.send(other) : answer;
}
