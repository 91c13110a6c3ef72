import { expect, test } from "vitest";
import { newWorld } from "#sim/world.ts";
import { componentPage, openProfile } from "./support/pages.ts";
import { homeForTest } from "./support/simulated-home.ts";

const OTP = "otpauth://totp/Morvane:ann%40example.com?secret=GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ&issuer=Morvane";

test("the phone reads a code from a dropped picture and by its text, and says so when it knows none", async () => {
  const home = await homeForTest({ world: newWorld(() => 59_000), control: true });
  const profile = await openProfile();
  const codes = await profile.newPage();
  await codes.goto(`${componentPage("test/kit/qr-code-page.tsx")}#${encodeURIComponent(JSON.stringify([OTP]))}`);
  await codes.getByRole("img").waitFor();
  const picture = (await codes.screenshot()).toString("base64");

  const phone = await profile.newPage();
  await phone.goto(home.ready.phone);
  const drop = (content: string) =>
    phone.evaluate(async (base64) => {
      const bytes = await (await fetch(`data:image/png;base64,${base64}`)).blob();
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([bytes], "screen.png", { type: "image/png" }));
      document.body.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    }, content);
  await drop(Buffer.from("nothing").toString("base64"));
  await phone.getByText("This picture can't be opened.").waitFor();
  await drop(picture);
  await phone.getByRole("heading", { name: "287082" }).waitFor();
  await phone.getByText("The code for Morvane:ann@example.com").waitFor();

  await phone.getByRole("button", { name: "Back" }).click();
  await phone.getByRole("textbox").fill("https://nobody.example/1");
  await phone.keyboard.press("Enter");
  await phone.getByRole("heading", { name: "Nothing on this phone knows this code" }).waitFor();

  const answer = await fetch(new URL("scan", home.ready.control), {
    method: "POST",
    body: JSON.stringify({ text: "clock:day", how: "forward" }),
  });
  expect(await answer.json()).toMatchObject({
    title: "Done",
    text: "In this home it is Fri, 02 Jan 1970 00:00:59 GMT.",
  });
});
