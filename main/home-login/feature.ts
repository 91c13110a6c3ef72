import { homeLoginCalls } from "#shared/bridge/home-login-calls.ts";
import type { Feature } from "../host.ts";
import { HomeLogin } from "./home-login.ts";

export const homeLogin: Feature = ({ serve, shell }) => {
  const login = new HomeLogin(shell.sessions);
  serve(homeLoginCalls, {
    startHomeLogin: async (address, { page }) => {
      const search = await login.start(page.life, address);
      return search === undefined ? {} : { search };
    },
    cancelHomeLogin: () => login.cancel(),
  });
};
