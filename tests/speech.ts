/** What somebody says to the browser's recognition, and how that ends. */
export interface Speech {
  /** Settled results stay; what is only heard yet gives way to the next. */
  say: (text: string, how?: "settled" | "heard") => void;
  fail: (error: string) => void;
  /** The recognition ends by itself. */
  end: () => void;
  isListening: () => boolean;
}

declare global {
  interface Window {
    speech: Speech;
  }
}

/** Stands for the recognition, which asks a service outside this machine. It runs in the page before the page's own scripts. */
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
    /** What was heard is settled first. */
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
