import { create } from "zustand";
import { isAuthChallengeRequiredError, stepUpMetaFromError, type ChallengePass } from "#src/services/account/index.ts";

/** What a challenge protects: the action, and whose account it concerns. */
export type ChallengeAbout = { action: string; identifier?: string; flow_id?: string };

export type AskedChallenge = {
  number: number;
  about: ChallengeAbout;
  /** A sign-in that waits for the code of an authenticator. */
  stepUpId?: string;
  passed: (pass: ChallengePass) => void;
  cancelled: () => void;
};

/** The challenge that the user has to solve now. */
export const useAuthChallenge = create<{ asked: AskedChallenge | null }>(() => ({ asked: null }));

class AuthChallengeCancelled extends Error {}
/** The user closed the challenge: nothing went wrong, and nothing is said. */
export const isAuthChallengeCancelled = (error: unknown): boolean => error instanceof AuthChallengeCancelled;

/** Runs the operation, again with a pass whenever the cloud first wants to see a challenge solved. */
export async function runWithAuthChallenge<Result>({
  operation,
  afterStepUp,
  ...about
}: ChallengeAbout & {
  operation: (pass?: ChallengePass) => Promise<Result>;
  /** Ends a sign-in that the cloud kept waiting for an authenticator's code, in place of running it again. */
  afterStepUp?: (stepUpId: string) => Promise<Result>;
}): Promise<Result> {
  let pass: ChallengePass | undefined;
  for (;;) {
    try {
      return await operation(pass);
    } catch (error) {
      if (!isAuthChallengeRequiredError(error)) throw error;
      const { stepUpId } = stepUpMetaFromError(error);
      pass = await ask(about, stepUpId);
      if (stepUpId !== undefined && afterStepUp) return afterStepUp(stepUpId);
    }
  }
}

let asked = 0;

function ask(about: ChallengeAbout, stepUpId?: string): Promise<ChallengePass> {
  useAuthChallenge.getState().asked?.cancelled();
  return new Promise((resolve, reject) => {
    const settle = (end: () => void) => {
      useAuthChallenge.setState({ asked: null });
      end();
    };
    useAuthChallenge.setState({
      asked: {
        number: ++asked,
        about,
        ...(stepUpId !== undefined && { stepUpId }),
        passed: (pass) => settle(() => resolve(pass)),
        cancelled: () => settle(() => reject(new AuthChallengeCancelled())),
      },
    });
  });
}
