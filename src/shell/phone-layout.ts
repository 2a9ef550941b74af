/** Screens that show one pane at a time; the style sheet uses the same words. */
export const phoneLayout = "(max-width:900px), (pointer:coarse) and (max-height:600px) and (max-width:1100px)";
