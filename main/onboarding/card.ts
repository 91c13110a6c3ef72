/** The card of the onboarding; its page draws it with the same values. */
export const CARD = { width: 600, height: 800 };
export const CARD_RADIUS = 40;
/** Room around the card for a shadow that the page draws. */
export const SHADOW_MARGIN = 24;
