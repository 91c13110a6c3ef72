import { cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { useOnboardingPresentation, type OnboardingPresentation } from "./use-onboarding-presentation.ts";

const root = document.documentElement;
const marks = () => Object.fromEntries(Object.entries(root.dataset));
const settled = () => new Promise<void>((resolve) => setTimeout(resolve));

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
});

type Looks = { presentation?: OnboardingPresentation; preserve?: boolean; compact?: boolean };
const Screen = ({ presentation = "onboarding", preserve = false, compact = false }: Looks) => {
  useOnboardingPresentation(presentation, preserve, compact);
  return null;
};

/** A host that writes down what it is asked for. */
function host(more: Partial<DesktopBridge["window"]> = {}) {
  const asked: unknown[][] = [];
  let changeGlass = (_now: boolean) => {};
  const ask =
    (name: string) =>
    (...given: unknown[]) => {
      asked.push([name, ...given]);
      return Promise.resolve(true);
    };
  globalThis.desktop = {
    platform: "win32",
    window: {
      setOnboardingPresentation: ask("presentation"),
      setGuideCompact: ask("compact"),
      isOnboardingGlassEnabled: () => Promise.resolve(false),
      onOnboardingGlassChanged: (listener) => {
        changeGlass = listener;
        return () => {};
      },
      ...more,
    },
  };
  return { asked, changeGlass: (now: boolean) => changeGlass(now) };
}

test("one onboarding screen takes the place of another without the workspace in between", async () => {
  const { asked, changeGlass } = host({ supportsOnboardingShadow: true });
  const { rerender, unmount } = render(<Screen key="welcome" presentation="intro" />);
  rerender(<Screen key="set-up" />);
  await settled();
  expect(asked).toEqual([
    ["presentation", "intro"],
    ["presentation", "onboarding", true],
  ]);
  expect([root.className, marks()]).toMatchObject([
    "desktop-onboarding-shell",
    { onboardingPresentation: "onboarding", onboardingShadow: "true", onboardingGlass: "false" },
  ]);
  changeGlass(true);
  expect(root.dataset["onboardingGlass"]).toBe("true");

  unmount();
  await settled();
  changeGlass(true);
  expect([asked.at(-1), root.className, marks()]).toEqual([["presentation", "workspace"], "", {}]);
});

test("a screen over the workspace shrinks its window once, until none is left that needs it", async () => {
  const { asked } = host();
  const { rerender, unmount } = render(<Screen key="a" preserve compact />);
  rerender(<Screen key="b" preserve compact />);
  await settled();
  unmount();
  await settled();
  expect(asked.filter(([name]) => name === "compact")).toEqual([
    ["compact", true],
    ["compact", true],
    ["compact", false],
  ]);
  expect(root.className).toBe("");
});

test("a plain browser gets the marks of the page alone", () => {
  render(<Screen />);
  expect(marks()).toMatchObject({ onboardingShadow: "false", onboardingGlass: "false" });
  expect(root.style.getPropertyValue("--onboarding-shadow-inset")).toBe("24px");
});
