/** How an address begins that may leave the application: into a browser, a mail program or another application. */
const LEAVES = /^(?:https?:\/\/|mailto:|tg:\/\/resolve\?|(?:morvane|morvanedesktop|morvanedesktop-global):\/\/)/i;

export const isExternalAddress = (address: string): boolean => LEAVES.test(address);
