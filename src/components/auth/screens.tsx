import { useSearch } from "@tanstack/react-router";
import type { Region } from "#shared/cloud-protocol.ts";
import { rememberedAuthIdentifier } from "#src/stores/auth/index.ts";
import { RegionSwitch } from "./gate/region-switch.tsx";
import { AUTH_RETURN_SOURCES } from "./return-sources.ts";
import { SignInPage } from "./sign-in/sign-in-page.tsx";

const identifierOf = (given: string | undefined, region: Region) => given ?? rememberedAuthIdentifier(region);

/** Signing in with an e-mail address, in a browser or a window beside the main one. */
export function SignInScreen() {
  const { redirectTo, identifier, loginMode } = useSearch({ from: "/signin" });
  return (
    <SignInPage
      key={`${identifier} ${loginMode}`}
      region="Global"
      place="email"
      start={{ identifier: identifierOf(identifier, "Global"), mode: loginMode === "password" ? "password" : "code" }}
      corner={<RegionSwitch currentRegion="Global" redirectTo={redirectTo} />}
      redirectTo={redirectTo}
    />
  );
}

/** The same with a mobile number of mainland China. */
export function CNLoginScreen() {
  const { redirectTo, identifier, loginMode } = useSearch({ from: "/signin-cn" });
  return (
    <SignInPage
      key={`${identifier} ${loginMode}`}
      region="CN"
      place="phone"
      start={{ identifier: identifierOf(identifier, "CN"), mode: loginMode === "password" ? "password" : "code" }}
      corner={<RegionSwitch currentRegion="CN" redirectTo={redirectTo} />}
      redirectTo={redirectTo}
      source={AUTH_RETURN_SOURCES.phone}
    />
  );
}
