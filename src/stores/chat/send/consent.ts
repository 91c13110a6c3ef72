type Review = (agentId: string, conversationId: string | null) => true | Promise<boolean>;

let arrived = Promise.withResolvers<Review>();
let isHeld = false;

/**
 * Whether the user lets a message go to the model that would get it. Whoever can ask them fills it; an answer of false
 * leaves the message unsent.
 */
export const sendConsent: { review: Review } = {
  review: (agentId, conversationId) => !isHeld || arrived.promise.then((review) => review(agentId, conversationId)),
};

/** From now on what wants to leave waits until somebody can ask the user. */
export function holdUnasked(): () => void {
  isHeld = true;
  return () => void (isHeld = false);
}

/** The result takes the reviewer back. */
export function reviewWith(review: Review): () => void {
  const before = sendConsent.review;
  sendConsent.review = review;
  arrived.resolve(review);
  return () => {
    sendConsent.review = before;
    arrived = Promise.withResolvers();
  };
}
