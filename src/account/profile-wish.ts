import type { App } from "../app/app";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";

/**
 * Puts the reader to the first field of the form of his profile that he was sent there for. `wish` is what he was about to
 * do: it happens once the profile is saved, unless the form is closed before.
 */
export function followProfileForm(
  { state, notice }: Pick<App, "state" | "notice">,
  wish?: () => Promise<unknown>,
): void {
  const form = document.querySelector("#profileForm");
  const needed = ["[name=nickname]", "[name=name]", ".territory-city"];
  const fields = needed.map((field) => form?.querySelector<HTMLInputElement>(field));
  fields.find((field) => field?.value === "")?.focus();
  const dialog = form?.closest("dialog");
  if (!dialog || !wish) return;
  const life = createLifetime();
  life.listen(dialog, ["close", "replaced"], () => {
    if (!state.me?.profile) life.end();
  });
  life.listen(window, "quilba-profile-ready", () => {
    life.end();
    wish().catch((error: unknown) => notice(messageOf(error)));
  });
}
