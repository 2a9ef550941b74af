/** The parts of the service that have sounds and notifications of their own, in the order of their choices. */
export const soundSections = ["chats", "dating", "market", "beauty"] as const;

export type SoundSection = (typeof soundSections)[number];

export const soundSectionLabels: Record<SoundSection, string> = {
  chats: "Чаты",
  dating: "Знакомства",
  market: "Rozo-vozide",
  beauty: "Beauty",
};

export const isSoundSection = (value: unknown): value is SoundSection =>
  soundSections.some((section) => section === value);

/** The server names the section; what it doesn't name is a chat. */
export const soundSectionOf = ({ notification_section: section }: { notification_section?: unknown }): SoundSection =>
  isSoundSection(section) ? section : "chats";
