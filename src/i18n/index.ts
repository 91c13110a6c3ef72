import i18n from "i18next";
import { initReactI18next } from "react-i18next";
import en from "./locales/en/index.ts";
import zhCN from "./locales/zh-CN/index.ts";

declare module "i18next" {
  interface CustomTypeOptions {
    defaultNS: "common";
    resources: typeof en;
  }
}

void i18n.use(initReactI18next).init({
  lng: "en",
  fallbackLng: "en",
  defaultNS: "common",
  resources: { en, "zh-CN": zhCN },
  interpolation: { escapeValue: false },
  initAsync: false,
});

export { i18n };
export const t = i18n.t;
export { Trans, useTranslation } from "react-i18next";
