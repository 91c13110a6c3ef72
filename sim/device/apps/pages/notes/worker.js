onmessage = ({ data }) => postMessage(data.split(/\s+/).filter(Boolean).length);
