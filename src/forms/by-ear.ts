import { describeDialogs } from "../kit/dialog-subjects";
import { keepFocus } from "../kit/keep-focus";
import { keepTypingQuiet } from "../kit/quiet-typing";
import { tellFieldRules } from "./field-rules";

/** What a page does for those who hear it, or have only a keyboard. */
export function serveByEar(): void {
  keepFocus();
  describeDialogs();
  keepTypingQuiet();
  tellFieldRules();
}
