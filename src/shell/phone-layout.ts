/** Matches screens that show either the chat list or the conversation. The style sheets repeat this condition. */
export const phoneLayout = "(max-width:900px), (pointer:coarse) and (max-height:600px) and (max-width:1100px)";
