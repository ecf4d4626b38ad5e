import { expect, test } from "vitest";
import { account, appAnswers, openPage, type Answers, type TestPage } from "../../../testing/index.ts";
import { describeOnboardingError } from "./errors.ts";

const openSignIn = (answers: Answers = {}, { clock = false } = {}) =>
  openPage({
    clock,
    answers: appAnswers({
      "account:status": () => account({ signedIn: false, email: null, termsAccepted: false }),
      "account:sendCode": () => null,
      ...answers,
    }),
  });
const digit = (page: TestPage, number: number) =>
  page.getByRole("textbox", { name: `Digit ${number} of 8`, exact: true });
const code = async (page: TestPage) => {
  const boxes = await page.getByRole("group", { name: "Verification code" }).getByRole("textbox").all();
  return (await Promise.all(boxes.map((box) => box.inputValue()))).join("");
};
const focused = (page: TestPage) => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
const paste = (page: TestPage, text: string) =>
  page.evaluate((text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text", text);
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  }, text);

/** By "Enter code", which sends none. */
async function openCodeStep(answers?: Answers) {
  const page = await openSignIn(answers);
  await page.getByLabel("Email").fill("ada@example.com");
  await page.getByRole("button", { name: "Enter code" }).click();
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
  return page;
}

test("an address is checked before anything is sent, and trimmed", async () => {
  const page = await openSignIn();
  const email = page.getByLabel("Email");
  const sendsNothing = async (address: string, button: string, message: string) => {
    await email.fill(address);
    await page.getByRole("button", { name: button }).click();
    await page.getByRole("alert").getByText(message).or(page.getByText(message)).first().waitFor();
    expect(await email.getAttribute("aria-invalid")).toBe("true");
  };
  for (const address of ["ada", "ada@example", "ada@example.", "a da@example.com"]) {
    await sendsNothing(address, "Continue", "Enter a valid email address.");
  }
  await sendsNothing("", "Enter code", "Enter the email the code was sent to first.");
  expect(page.bridge.requests("account:sendCode")).toEqual([]);

  await email.fill("  ada@example.com ");
  await email.press("Enter");
  await page.getByText("Enter the 8-digit code we sent to ada@example.com.").waitFor();
  expect(page.bridge.requests("account:sendCode")).toEqual([["ada@example.com"]]);
});

test("a service that can't be reached can be tried again", async () => {
  let works = false;
  const page = await openSignIn({
    "account:sendCode": () => {
      if (!works) throw new Error("Can't reach Ostrel at http://localhost:3000. Check your connection.");
      return null;
    },
  });
  await page.getByLabel("Email").fill("ada@example.com");
  await page.keyboard.press("Enter");
  const banner = page.getByRole("alert").filter({ hasText: "Can't reach Ostrel right now." });
  await expect.poll(() => banner.evaluate((element) => element === document.activeElement)).toBe(true);
  works = true;
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
});

test("the code's boxes take digits however they come", async () => {
  const page = await openCodeStep({ "account:verify": () => new Promise(() => {}) });
  // Keys and pastes, then the code and the box that has the keyboard.
  const steps: [act: () => Promise<unknown>, expected: string, box: number][] = [
    [() => page.keyboard.type("1a2"), "12", 3],
    [() => digit(page, 7).click(), "12", 3],
    [() => page.keyboard.type("345"), "12345", 6],
    [() => page.keyboard.press("Backspace"), "1234", 5],
    [() => page.keyboard.press("Home"), "1234", 1],
    [() => page.keyboard.press("Backspace"), "234", 1],
    [() => page.keyboard.press("Backspace"), "34", 1],
    [() => page.keyboard.type("9"), "94", 2],
    [() => page.keyboard.press("End"), "94", 3],
    [() => paste(page, "567"), "94567", 6],
    [() => digit(page, 3).click(), "94567", 3],
    [() => paste(page, "1-2 3"), "94123", 6],
    [() => page.keyboard.press("ArrowRight"), "94123", 6],
    [() => page.keyboard.press("ArrowLeft"), "94123", 5],
    [() => page.keyboard.press("Delete"), "9412", 5],
  ];
  for (const [index, [act, expected, box]] of steps.entries()) {
    await act();
    expect([index, await code(page), await focused(page)]).toEqual([index, expected, `Digit ${box} of 8`]);
  }
  await paste(page, "Your code: 1234-5678.");
  expect(await code(page)).toBe("12345678");
  expect(await page.bridge.received("account:verify")).toEqual([["ada@example.com", "12345678"]]);
});

test("a wrong code empties the boxes, a failing service keeps it, and Enter checks once", async () => {
  let failure = "That code isn't right.";
  const page = await openCodeStep({
    "account:verify": () => {
      throw new Error(failure);
    },
  });
  await page.keyboard.type("11111111");
  await page.getByRole("alert").getByText(failure).waitFor();
  await expect.poll(() => focused(page)).toBe("Digit 1 of 8");
  expect([await code(page), await digit(page, 1).getAttribute("aria-invalid")]).toEqual(["", "true"]);

  failure = "Ostrel returned an error (500). Try again.";
  await page.keyboard.type("22222222");
  await page.getByText("Ostrel hit a problem.").waitFor();
  expect(await code(page)).toBe("22222222");
  const next = page.bridge.hold("account:verify");
  await digit(page, 8).press("Enter");
  await page.getByText("Checking your code…").waitFor();
  (await next()).fail("timed out");
  await page.getByText("That took too long.").waitFor();
  expect(page.bridge.requests("account:verify")).toHaveLength(3);
});

test("a new code can be asked for after half a minute", async () => {
  const page = await openSignIn({}, { clock: true });
  await page.getByLabel("Email").fill("ada@example.com");
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByText("request a new code in 0:30").waitFor();
  await page.clock.runFor(7000);
  await page.getByText("request a new code in 0:23").waitFor();
  await page.clock.runFor(23_000);
  await page.getByRole("button", { name: "send a new code" }).click();
  await page.getByText("We've sent a new code. Codes expire after 10 minutes.").waitFor();
  await page.getByText("request a new code in 0:30").waitFor();
  expect(page.bridge.requests("account:sendCode")).toHaveLength(2);
});

test("the terms are agreed to before anything else, or not", async () => {
  const page = await openPage({
    answers: appAnswers({
      "account:status": () => account({ termsAccepted: false }),
      "account:openPublic": () => {},
      "account:signOut": () => account({ signedIn: false }),
      "account:acceptTerms": () => account(),
    }),
  });
  const agree = page.getByRole("button", { name: "Agree and continue" });
  expect(await agree.isDisabled()).toBe(true);
  await page.keyboard.press("Space"); // the box has the keyboard
  await agree.click();
  expect(await page.bridge.received("account:acceptTerms")).toHaveLength(1);
  await page.getByRole("button", { name: "Privacy Policy" }).click();
  expect(await page.bridge.received("account:openPublic")).toEqual([["/privacy"]]);
  await page.getByRole("button", { name: "Don't agree? Sign out" }).click();
  expect(await page.bridge.received("account:signOut")).toHaveLength(1);
});

test.each([
  ["Can’t reach Ostrel at x: network timed out", "Can't reach Ostrel right now.", true],
  [
    "Ostrel sent an unexpected response. Check the service URL in Settings.",
    "Can't reach Ostrel right now.",
    true,
  ],
  ["The request time out", "That took too long.", true],
  ["That code has expired.", "That code has expired.", false],
])("%j is told as %j", (message, title, retryable) => {
  expect(describeOnboardingError(message)).toMatchObject({ title, retryable });
});
