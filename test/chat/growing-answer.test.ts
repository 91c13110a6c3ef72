import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";

const words = "The boiler was serviced in spring, and its pressure has been stable since then";
const answers = {
  paragraph: `${words}; **nobody** has to be at home when it is looked at again.`,
  code: `\`\`\`\n${words}\nNobody has to be at home.\n\`\`\``,
  quote: `> ${words}; *nobody* has to be at home.\n> It is looked at in autumn.`,
};

test("what is selected in an answer stays selected while that grows, and when it ends", async () => {
  const turns = Object.entries(answers).map(([name, say]) => ({
    when: name,
    steps: [{ say, chunk: 20, hold: name, holdAfter: 4 }],
  }));
  const { page, composer, holds } = await chatPage({ turns });
  // The first answer is there before what makes rich text of it.
  const { promise: isSelected, resolve: goOn } = Promise.withResolvers<void>();
  await page.route(/rich-text/, async (route) => {
    await isSelected;
    await route.continue();
  });
  const selected = () => page.evaluate(() => getSelection()?.toString());
  for (const name of Object.keys(answers)) {
    await composer.fill(`As a ${name}`);
    await page.keyboard.press("Enter");
    await holds.held(name);
    const answer = page.getByRole("article").last();
    await answer.getByText("its pressure").waitFor();
    await answer.evaluate((root) => {
      const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
      while (!texts.nextNode()?.textContent?.includes("pressure"));
      const at = texts.currentNode.textContent!.indexOf("pressure");
      getSelection()!.setBaseAndExtent(texts.currentNode, at + 8, texts.currentNode, at);
    });
    goOn();
    await answer.locator(".markdown-group").first().waitFor();
    holds.release(name);
    await answer.getByText("at home").waitFor();
    await expect.poll(() => answer.getAttribute("aria-busy")).toBe("false");
    expect([name, await selected()]).toEqual([name, "pressure"]);
  }
});
