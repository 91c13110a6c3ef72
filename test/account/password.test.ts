import { test } from "vitest";
import { agree, welcomePage } from "./walk.ts";

test("a forgotten password, a puzzle and an authenticator's code, all by keyboard", async () => {
  const { page } = await welcomePage();
  const { keyboard } = page;
  await page.getByRole("button", { name: "Use a password instead" }).press("Enter");
  await page.getByRole("textbox", { name: "Email" }).fill("demo@example.com");
  await page.getByRole("button", { name: "Forgot your password?" }).press("Enter");
  await page.getByRole("heading", { name: "New password" }).waitFor();
  await keyboard.press("Enter");
  await page.getByRole("radio", { name: "de••@example.com" }).waitFor();
  await keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await keyboard.type("246810");
  await page.getByRole("textbox", { name: "New password" }).fill("a new one 2");
  await keyboard.press("Enter");
  await page.getByText("The passwords don’t match").waitFor();
  await keyboard.type("a new one 2");
  await keyboard.press("Enter");
  await page.getByRole("heading", { name: "Your new password is saved" }).waitFor();
  await keyboard.press("Enter");

  const signIn = async (identifier: string, password: string) => {
    await page.getByRole("textbox", { name: "Email" }).fill(identifier);
    await page.getByRole("textbox", { name: "Password" }).fill(password);
    await keyboard.press("Enter");
  };
  await signIn("demo@example.com", "tolv-demo-1");
  await agree(page);
  await page.getByText("the password isn’t right").waitFor();

  await signIn("slider@example.com", "tolv-demo-1");
  const slider = page.getByRole("slider");
  await slider.waitFor();
  await slider.press("ArrowRight");
  await slider.press("Enter");
  await page.getByText("Not quite").waitFor();
  const gap = await page.evaluate(() => {
    const picture = decodeURIComponent(document.querySelector<HTMLImageElement>("[role=dialog] img")?.src ?? "");
    return Number(/<rect x="(\d+)" y="62"/.exec(picture)?.[1]);
  });
  const farFrom = async (place: number) => place - Number(await slider.inputValue());
  while ((await farFrom(gap)) > 30) await slider.press("PageUp");
  while ((await farFrom(gap)) > 0) await slider.press("ArrowRight");
  await slider.press("Enter");
  await page.waitForURL("**/onboarding/setup");

  await page.evaluate(() => localStorage.clear());
  await page.goto("/");
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Use a password instead" }).press("Enter");
  await signIn("authenticator@example.com", "tolv-demo-1");
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await keyboard.type("111111");
  await page.getByText("Try the one that shows now").waitFor();
  await keyboard.type("246810");
  await page.waitForURL("**/onboarding/setup");
});
