import { sideBySide } from "../kit/side-by-side";
import type { CardKind, ChatCard } from "./chat-card";

/** Reads the newest cards of a conversation in one go, and those of older messages by their ids. */
export const readCards =
  <Card extends ChatCard>(path: string, isCard: (value: unknown) => value is Card): CardKind<Card>["read"] =>
  async (ask, { scope, target }, ids) => {
    const listed = await ask(`${path}?${new URLSearchParams({ scope, target })}`);
    const cards = Array.isArray(listed) ? listed.filter(isCard) : [];
    const missing = ids.filter((id) => !cards.some((card) => card.id === id));
    await sideBySide(missing, 4, async (id) => {
      const card = await ask(`${path}?${new URLSearchParams({ id })}`);
      if (isCard(card) && card.id === id) cards.push(card);
    });
    return cards;
  };
