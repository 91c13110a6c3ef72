import { useNavigate, useSearch } from "@tanstack/react-router";
import { useState } from "react";
import type { Region } from "#shared/regions.ts";
import { rememberedAuthIdentifier } from "#src/stores/auth/index.ts";
import { regionOfPage, signInPageOf } from "#src/utils/session/index.ts";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";
import { RegionSwitch } from "./gate/region-switch.tsx";
import { changeRegion } from "./gate/use-region.ts";
import { AUTH_RETURN_SOURCES } from "./return-sources.ts";
import { SignInPage } from "./sign-in/sign-in-page.tsx";

const identifierOf = (given: string | undefined, region: Region) => given ?? rememberedAuthIdentifier(region);

/** Leads to the screen of another region, with what was typed on this one. */
function useOtherRegion(redirectTo: string | undefined): (region: Region, identifier: string) => void {
  const navigate = useNavigate();
  const target = safeWorkspaceRedirect(redirectTo);
  return (region, identifier) => {
    changeRegion(region);
    void navigate({ to: signInPageOf(region), search: { identifier, ...(target && { redirectTo: target }) } });
  };
}

/** Signing in with an e-mail address, in a browser or a window beside the main one. */
export function SignInScreen() {
  const { redirectTo, identifier, loginMode } = useSearch({ from: "/signin" });
  const [region] = useState(() => regionOfPage("/signin"));
  const goTo = useOtherRegion(redirectTo);
  return (
    <SignInPage
      key={`${identifier} ${loginMode}`}
      region={region}
      place="email"
      start={{ identifier: identifierOf(identifier, region), mode: loginMode === "password" ? "password" : "code" }}
      corner={<RegionSwitch currentRegion={region} redirectTo={redirectTo} />}
      onRegion={goTo}
      redirectTo={redirectTo}
    />
  );
}

/** The same with a mobile number. */
export function CNLoginScreen() {
  const { redirectTo, identifier, loginMode } = useSearch({ from: "/signin-cn" });
  const [region] = useState(() => regionOfPage("/signin-cn"));
  const goTo = useOtherRegion(redirectTo);
  return (
    <SignInPage
      key={`${identifier} ${loginMode}`}
      region={region}
      place="phone"
      start={{ identifier: identifierOf(identifier, region), mode: loginMode === "password" ? "password" : "code" }}
      corner={<RegionSwitch currentRegion={region} redirectTo={redirectTo} />}
      onRegion={goTo}
      redirectTo={redirectTo}
      source={AUTH_RETURN_SOURCES.phone}
    />
  );
}
