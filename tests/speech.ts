/** What a person says to the browser's speech recognition, and how that ends. */
export interface Speech {
  /** Passes text to the page. "settled" text is final, while "heard" text is replaced by the next one. */
  say: (text: string, how?: "settled" | "heard") => void;
  fail: (error: string) => void;
  /** Ends the recognition from its own side. */
  end: () => void;
  isListening: () => boolean;
}

declare global {
  interface Window {
    speech: Speech;
  }
}

/**
 * Replaces the browser's speech recognition, which would use a service on another machine. It runs in the page
 * before the page's own scripts.
 */
export function fakeSpeech(): void {
  type Heard = { isFinal: boolean; 0: { transcript: string } };
  let current: Recognition | null = null;

  class Recognition {
    onresult: ((event: { results: Heard[] }) => void) | null = null;
    onerror: ((event: { error: string }) => void) | null = null;
    onend: (() => void) | null = null;
    results: Heard[] = [];
    start() {
      if (current) throw new DOMException("recognition has already started", "InvalidStateError");
      current = this;
    }
    /** Stopping makes the heard text final first. */
    stop() {
      if (current !== this) return;
      const last = this.results.at(-1);
      if (last && !last.isFinal) {
        last.isFinal = true;
        this.onresult?.({ results: this.results });
      }
      this.abort();
    }
    abort() {
      if (current !== this) return;
      current = null;
      this.onend?.();
    }
  }

  const need = (): Recognition => {
    if (!current) throw new Error("nobody listens");
    return current;
  };
  window.speech = {
    say(text, how = "settled") {
      const recognition = need();
      const settled = recognition.results.filter(({ isFinal }) => isFinal);
      recognition.results = [...settled, { isFinal: how === "settled", 0: { transcript: text } }];
      recognition.onresult?.({ results: recognition.results });
    },
    fail(error) {
      const recognition = need();
      recognition.onerror?.({ error });
      recognition.abort();
    },
    end: () => need().abort(),
    isListening: () => current !== null,
  };
  Object.assign(window, { SpeechRecognition: Recognition, webkitSpeechRecognition: Recognition });
}
