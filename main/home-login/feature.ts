import { homeLoginCalls } from "#shared/bridge/home-login-calls.ts";
import type { Feature } from "../host.ts";
import { CallbackWindow } from "../windows/callback-window.ts";

/** Shows the sign-in page of something at home, and answers the query with which it calls back. */
export const homeLogin: Feature = ({ serve, shell }) => {
  const login = new CallbackWindow(shell.sessions, 720);
  serve(homeLoginCalls, {
    startHomeLogin: async (address, { page }) => {
      const search = await login.show(page.life, address, callbackOf(address));
      return search === undefined ? {} : { search };
    },
    cancelHomeLogin: () => login.cancel(),
  });
};

/** Reads the query of the address at which the page says that it calls back. */
export function callbackOf(address: string): (wanted: string) => string | undefined {
  const page = new URL(address);
  const callback = URL.parse(page.searchParams.get("redirect_uri") ?? "");
  if (!/^https?:$/.test(page.protocol) || !callback || !/^https?:$/.test(callback.protocol))
    throw new Error("the page doesn't say where it calls back");
  return (wanted) => {
    const url = URL.parse(wanted);
    return url?.origin === callback.origin && url.pathname === callback.pathname ? url.search : undefined;
  };
}
