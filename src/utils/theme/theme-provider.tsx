import { createContext, type ReactNode, use, useEffect, useState } from "react";
import { getStoredTheme, onThemeFromElsewhere, setTheme, type Theme } from "./index.ts";

const ThemeContext = createContext<{ theme: Theme; setTheme: (theme: Theme) => void }>({ theme: "system", setTheme });

export const useTheme = () => use(ThemeContext);

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [theme, show] = useState(getStoredTheme);
  useEffect(() => onThemeFromElsewhere(() => show(getStoredTheme())), []);
  const choose = (chosen: Theme) => {
    setTheme(chosen);
    show(chosen);
  };
  return <ThemeContext value={{ theme, setTheme: choose }}>{children}</ThemeContext>;
}
