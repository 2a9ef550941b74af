/**
 * Matches small screens, where the chat list and the conversation aren't shown side by side. Also written in the style
 * sheets.
 */
export const phoneLayout = "(max-width:900px), (pointer:coarse) and (max-height:600px) and (max-width:1100px)";
