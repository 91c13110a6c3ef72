import { createContext, type ReactNode, use } from "react";
import { useStored } from "../storage/stored-value.ts";
import { setTheme, storedTheme, type Theme } from "./index.ts";

const ThemeContext = createContext<{ theme: Theme; setTheme: (theme: Theme) => void }>({ theme: "system", setTheme });

export const useTheme = () => use(ThemeContext);

export function ThemeProvider({ children }: { children: ReactNode }) {
  const theme = useStored(storedTheme);
  return <ThemeContext value={{ theme, setTheme }}>{children}</ThemeContext>;
}
