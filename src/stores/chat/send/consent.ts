type Review = (agentId: string, conversationId: string | null) => true | Promise<boolean>;

/**
 * Whether the user lets a message go to the model that would get it. Whoever can ask them fills it; an answer of false
 * leaves the message unsent.
 */
export const sendConsent: { review: Review } = { review: () => true };
