/** What people choose for a conversation. */

/** The colours of each are in `pages/tokens.css`. */
export const chatThemes = ["mint", "rose", "sand", "night"] as const;
export type ChatTheme = (typeof chatThemes)[number];

/** After how many days new messages disappear; 0 for never. */
export const messageDays = [0, 1, 7, 30] as const;
