import { useEffect } from "react";
import { followWhileSeen } from "#src/services/page/follow-while-seen.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { begunOrders, onOrderBegun } from "#src/services/payments/begun-orders.ts";

const FIRST_MS = 5000;
const MOST_MS = 300_000;

/** Tells what has become of orders whose dialog was closed, wherever the user is by then. */
export function OrderWatch(): null {
  useEffect(() => {
    let end = () => {};
    const follow = () => {
      end();
      let nextMs = FIRST_MS;
      end = followWhileSeen(async () => {
        if (!begunOrders().length) return undefined;
        try {
          await (await import("./order-ends.ts")).lookAtBegunOrders();
        } catch (error) {
          console.warn("[payments] the begun orders can't be followed now:", error);
        }
        const waitMs = nextMs;
        nextMs = Math.min(MOST_MS, nextMs * 2);
        return waitMs;
      });
    };
    follow();
    // Whoever comes back may have paid in the browser.
    const ends = [onOrderBegun(follow), onFocus(follow)];
    return () => [end, ...ends].forEach((one) => one());
  }, []);
  return null;
}
