import { create } from "zustand";
import { factsOf, type Region } from "#shared/regions.ts";

export const AGREEMENT_KINDS = [
  "terms-of-service",
  "privacy-policy",
  "ai-feature-notice",
  "personal-information-collection",
  "iot-device-privacy",
  "third-party-information-sharing",
] as const;
export type AgreementKind = (typeof AGREEMENT_KINDS)[number];

export type AgreementDocuments = Record<AgreementKind, { title: string; paragraphs: string[] }>;

/** An agreement holds in the language of its region, whatever the interface speaks. */
export const agreementLanguage = (region: Region): "zh-CN" | "en" => factsOf(region).contracts;

/** The document on screen. */
export const useShownAgreement = create<{ kind: AgreementKind | null }>(() => ({ kind: null }));

const openAgreement = (kind: AgreementKind): void => useShownAgreement.setState({ kind });

/** Gives the function that shows an agreement. */
export const useOpenAgreement = (): typeof openAgreement => openAgreement;
