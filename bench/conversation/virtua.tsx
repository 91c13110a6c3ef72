import { useLayoutEffect, useRef } from "react";
import { VList, type VListHandle } from "virtua";
import { messages, row } from "./messages.tsx";
import { serveList } from "./page.ts";

function List() {
  const list = useRef<VListHandle>(null);
  useLayoutEffect(() => list.current?.scrollToIndex(messages.length - 1, { align: "end" }), []);
  return (
    <VList ref={list} data={messages} style={{ flex: 1 }}>
      {row}
    </VList>
  );
}
serveList(() => <List />);
