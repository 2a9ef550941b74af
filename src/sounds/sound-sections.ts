/** The sections with sounds and notifications of their own, in the order in which the settings show them. */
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

/** The section that the server names; "chats" when it names none. */
export const soundSectionOf = ({ notification_section: section }: { notification_section?: unknown }): SoundSection =>
  isSoundSection(section) ? section : "chats";
