/*
 * Renders texts into an element and compares the result with the input: the visible text must stay
 * the same to the character, and the links must be exactly the expected addresses.
 */
import { expect, test } from "vitest";
import { messageTextHtml } from "./message-text";

const address = "https://site.ru/a";

/**
 * Parsing undoes the escaping, so `<b>&amp;` comes back as typed only if it was escaped before.
 */
function show(text: string) {
  const element = document.createElement("div");
  element.innerHTML = messageTextHtml(text).text;
  return { text: element.textContent, links: [...element.querySelectorAll("a")].map((link) => link.textContent) };
}

// For the bracket of its own, the match ends in "(озеро)).": the full stop goes, then one closing
// bracket, as there are two against one opening; the next one stays.
for (const [name, text, links] of [
  ["a sentence's full stop", `Смотри ${address}.`, [address]],
  [
    "a bracket of its own",
    "(см. https://ru.wikipedia.org/wiki/Ладога_(озеро)).",
    ["https://ru.wikipedia.org/wiki/Ладога_(озеро)"],
  ],
  ["a full stop inside a foreign bracket", `(см. ${address}.)`, [address]],
  ["Russian quotes", `«${address}», сказал он`, [address]],
  ["two addresses", `${address}, HTTP://b.ru/?q=1&w=2!`, [address, "HTTP://b.ru/?q=1&w=2"]],
  ["a name that passes for another site", "https://bank.ru@evil.example/", []],
  ["another scheme", "javascript://a.ru/%0Aalert(1) ftp://a.ru", []],
  ["no host", "https:// и http://:80", []],
  ["markup", `<img src=x onerror=alert(1)> "${address}" <b>&amp;`, [address]],
  ["4000 foreign brackets", `https://a.ru/${")".repeat(4000)}`, ["https://a.ru/"]],
  ["the 33rd address", `${address} `.repeat(33), Array(32).fill(address)],
] as const) {
  test(`${name}: text as written, links as meant`, () => {
    expect(show(text)).toEqual({ text, links });
  });
}
