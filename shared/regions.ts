/** Each region has a cloud and accounts of its own. In what else they differ stands here alone: a new one is one record more. */
export type RegionFacts = {
  /** By which address accounts are known, and support reaches their user. */
  signsInWith: "phone" | "email";
  /** Whose accounts lead in as well. */
  socialAccounts: "wechat" | "google";
  /** Nothing is asked of the cloud before the user has agreed to its privacy policy. */
  asksConsentFirst: boolean;
  /** In China a number without a country code is one of its own. Elsewhere it needs one, and is nobody's public name. */
  phones: "china" | "world";
  /** By scanning a code with a phone, or on the page of a provider. */
  paysBy: "scan" | "provider";
  currency: string;
  /** The cloud's list of prices for plans. */
  prices: "cn" | "intl";
  /** The language in which contracts hold. */
  contracts: "zh-CN" | "en";
  /** Else only those find it who know where it is. */
  offersRent: boolean;
  /** Who draws the maps. */
  maps: "gaode" | "google";
  /** Whose services people use there, and on which side the makers' own stand. */
  market: "CN" | "Global";
};

export const regions = {
  CN: {
    signsInWith: "phone",
    socialAccounts: "wechat",
    asksConsentFirst: true,
    phones: "china",
    paysBy: "scan",
    currency: "CNY",
    prices: "cn",
    contracts: "zh-CN",
    offersRent: false,
    maps: "gaode",
    market: "CN",
  },
  Global: {
    signsInWith: "email",
    socialAccounts: "google",
    asksConsentFirst: false,
    phones: "world",
    paysBy: "provider",
    currency: "USD",
    prices: "intl",
    contracts: "en",
    offersRent: true,
    maps: "google",
    market: "Global",
  },
} satisfies Record<string, RegionFacts>;

export type Region = keyof typeof regions;
export const REGIONS = Object.keys(regions) as Region[];

export const factsOf = (region: Region): RegionFacts => regions[region];
