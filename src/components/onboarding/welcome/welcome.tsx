import { useNavigate, useSearch } from "@tanstack/react-router";
import { useState } from "react";
import { factsOf, type Region } from "#shared/regions.ts";
import { RegionMenu } from "#src/components/auth/gate/region-menu.tsx";
import { changeRegion, useRegion } from "#src/components/auth/gate/use-region.ts";
import { AUTH_RETURN_SOURCES } from "#src/components/auth/return-sources.ts";
import { SignInPage } from "#src/components/auth/sign-in/sign-in-page.tsx";
import { rememberedAuthIdentifier } from "#src/stores/auth/index.ts";
import { useOnboardingPresentation } from "../presentation/use-onboarding-presentation.ts";
import { startOf, type WelcomeSearch } from "./welcome-search.ts";

/** Where the application begins for whoever isn't signed in. Another address begins anew with what it names. */
export function WelcomeRoute() {
  const search = useSearch({ from: "/onboarding/welcome" });
  return <DesktopWelcomeOnboarding key={JSON.stringify(search)} search={search} />;
}

function DesktopWelcomeOnboarding({ search }: { search: WelcomeSearch }) {
  useOnboardingPresentation("intro");
  const region = useRegion();
  const navigate = useNavigate();
  const [asked] = useState(() => ({ region, ...startOf(search) }));
  const choose = (choice: Region, typed = "") => {
    changeRegion(choice);
    // The address may name the other region, and would bring it back with the next reload.
    void navigate({ to: "/onboarding/welcome", search: typed ? { identifier: typed } : {}, replace: true });
  };
  // What was typed belongs to the region that it was typed for.
  const identifier = (asked.region === region && asked.identifier) || rememberedAuthIdentifier(region);
  return (
    <SignInPage
      key={region}
      region={region}
      place={factsOf(region).signsInWith === "phone" ? "welcomePhone" : "welcomeEmail"}
      start={{ identifier, mode: asked.mode }}
      corner={<RegionMenu region={region} onChange={(choice) => choose(choice)} />}
      onRegion={choose}
      redirectTo={search.redirectTo}
      source={AUTH_RETURN_SOURCES.welcome}
    />
  );
}
